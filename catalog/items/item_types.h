// The identifiers of the types of catalogue items and of the relationships between items. They are
// stored, so they never change. type_tables.cc has their names and says how they hang together.
#pragma once

#include "platform/guid.h"

namespace tabrinx {

inline constexpr GUID kItemTypeItem = GuidConstant(u"{8405ADD5-8DF8-4227-8FAC-3FCADE073386}");
inline constexpr GUID kItemTypeFolder = GuidConstant(u"{F3783E6F-65CA-4514-8315-CE3985DAD3B1}");
inline constexpr GUID kItemTypeResource = GuidConstant(u"{FFD09C28-FE70-4E25-907C-AF8E8A5EC5F3}");
inline constexpr GUID kItemTypeDataset = GuidConstant(u"{28DA9E89-FF80-4D6D-8926-4EE2B161677D}");
inline constexpr GUID kItemTypeTin = GuidConstant(u"{FBDD7DD6-4A25-40B7-9A1A-ECC3D1172447}");
inline constexpr GUID kItemTypeAbstractTable =
    GuidConstant(u"{D4912162-3413-476E-9DA4-2AEFBBC16939}");
inline constexpr GUID kItemTypeRelationshipClass =
    GuidConstant(u"{B606A7E1-FA5B-439C-849C-6E9C2481537B}");
inline constexpr GUID kItemTypeFeatureDataset =
    GuidConstant(u"{74737149-DCB5-4257-8904-B9724E32A530}");
inline constexpr GUID kItemTypeGeometricNetwork =
    GuidConstant(u"{73718A66-AFB9-4B88-A551-CFFA0AE12620}");
inline constexpr GUID kItemTypeTopology = GuidConstant(u"{767152D3-ED66-4325-8774-420D46674E07}");
inline constexpr GUID kItemTypeSurveyDataset =
    GuidConstant(u"{E6302665-416B-44FA-BE33-4E15916BA101}");
inline constexpr GUID kItemTypeSchematicDataset =
    GuidConstant(u"{D5A40288-029E-4766-8C81-DE3F61129371}");
inline constexpr GUID kItemTypeToolbox = GuidConstant(u"{DB1B697A-3BB6-426A-98A2-6EE7A4C6AED3}");
inline constexpr GUID kItemTypeWorkspace = GuidConstant(u"{C673FE0F-7280-404F-8532-20755DD8FC06}");
inline constexpr GUID kItemTypeWorkspaceExtension =
    GuidConstant(u"{DC9EF677-1AA3-45A7-8ACD-303A5202D0DC}");
inline constexpr GUID kItemTypeExtensionDataset =
    GuidConstant(u"{77292603-930F-475D-AE4F-B8970F42F394}");
inline constexpr GUID kItemTypeDomain = GuidConstant(u"{8637F1ED-8C04-4866-A44A-1CB8288B3C63}");
inline constexpr GUID kItemTypeReplica = GuidConstant(u"{4ED4A58E-621F-4043-95ED-850FBA45FCBC}");
inline constexpr GUID kItemTypeReplicaDataset =
    GuidConstant(u"{D98421EB-D582-4713-9484-43304D0810F6}");
inline constexpr GUID kItemTypeHistoricalMarker =
    GuidConstant(u"{DC64B6E4-DC0F-43BD-B4F5-F22385DCF055}");
inline constexpr GUID kItemTypeTable = GuidConstant(u"{CD06BC3B-789D-4C51-AAFA-A467912B8965}");
inline constexpr GUID kItemTypeFeatureClass =
    GuidConstant(u"{70737809-852C-4A03-9E22-2CECEA5B9BFA}");
inline constexpr GUID kItemTypeRasterDataset =
    GuidConstant(u"{5ED667A3-9CA9-44A2-8029-D95BF23704B9}");
inline constexpr GUID kItemTypeRasterCatalog =
    GuidConstant(u"{35B601F7-45CE-4AFF-ADB7-7702D3839B12}");
inline constexpr GUID kItemTypeNetworkDataset =
    GuidConstant(u"{7771FC7D-A38B-4FD3-8225-639D17E9A131}");
inline constexpr GUID kItemTypeTerrain = GuidConstant(u"{76357537-3364-48AF-A4BE-783C7C28B5CB}");
inline constexpr GUID kItemTypeParcelFabric =
    GuidConstant(u"{A3803369-5FC2-4963-BAE0-13EFFC09DD73}");
inline constexpr GUID kItemTypeRepresentationClass =
    GuidConstant(u"{A300008D-0CEA-4F6A-9DFA-46AF829A3DF2}");
inline constexpr GUID kItemTypeCatalogDataset =
    GuidConstant(u"{787BEA35-4A86-494F-BB48-500B96145B58}");
inline constexpr GUID kItemTypeMosaicDataset =
    GuidConstant(u"{F8413DCB-2248-4935-BFE9-315F397E5110}");
inline constexpr GUID kItemTypeRangeDomain =
    GuidConstant(u"{C29DA988-8C3E-45F7-8B5C-18E51EE7BEB4}");
inline constexpr GUID kItemTypeCodedValueDomain =
    GuidConstant(u"{8C368B12-A12E-4C7E-9638-C9C64E69E98F}");

inline constexpr GUID kRelationFolderInFolder =
    GuidConstant(u"{0D10B3A7-2F64-45E6-B7AC-2FC27BF2133C}");
inline constexpr GUID kRelationItemInFolder =
    GuidConstant(u"{5DD0C1AF-CB3D-4FEA-8C51-CB3BA8D77CDB}");
inline constexpr GUID kRelationDatasetInFeatureDataset =
    GuidConstant(u"{A1633A59-46BA-4448-8706-D8ABE2B2B02E}");
inline constexpr GUID kRelationDatasetInFolder =
    GuidConstant(u"{DC78F1AB-34E4-43AC-BA47-1C4EABD0E7C7}");
inline constexpr GUID kRelationDomainInDataset =
    GuidConstant(u"{17E08ADB-2B31-4DCD-8FDD-DF529E88F843}");
inline constexpr GUID kRelationDatasetsRelatedThrough =
    GuidConstant(u"{725BADAB-3452-491B-A795-55F32D67229C}");
inline constexpr GUID kRelationFeatureClassInTopology =
    GuidConstant(u"{D088B110-190B-4229-BDF7-89FDDD14D1EA}");
inline constexpr GUID kRelationFeatureClassInGeometricNetwork =
    GuidConstant(u"{DC739A70-9B71-41E8-868C-008CF46F16D7}");
inline constexpr GUID kRelationFeatureClassInNetworkDataset =
    GuidConstant(u"{B32B8563-0B96-4D32-92C4-086423AE9962}");
inline constexpr GUID kRelationTableInNetworkDataset =
    GuidConstant(u"{908A4670-1111-48C6-8269-134FDD3FE617}");
inline constexpr GUID kRelationFeatureClassInTerrain =
    GuidConstant(u"{55D2F4DC-CB17-4E32-A8C7-47591E8C71DE}");
inline constexpr GUID kRelationFeatureClassInParcelFabric =
    GuidConstant(u"{583A5BAA-3551-41AE-8AA8-1185719F3889}");
inline constexpr GUID kRelationTableInParcelFabric =
    GuidConstant(u"{5F9085E0-788F-4354-AE3C-34C83A7EA784}");
inline constexpr GUID kRelationRepresentationOfFeatureClass =
    GuidConstant(u"{E79B44E3-F833-4B12-90A1-364EC4DDC43E}");
inline constexpr GUID kRelationReplicaDatasetInReplica =
    GuidConstant(u"{8DB31AF1-DF7C-4632-AA10-3CC44B0C6914}");
inline constexpr GUID kRelationDatasetOfReplicaDataset =
    GuidConstant(u"{D022DE33-45BD-424C-88BF-5B1B6B957BD3}");

}  // namespace tabrinx
