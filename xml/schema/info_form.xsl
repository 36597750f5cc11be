<?xml version="1.0" encoding="utf-8"?>
<!--
  Turns a caller's table, feature class or field into the elements of the stored form. It is built
  into the library; transform.cc then renames the types and the prefix.

  The input has no indentation, so nothing is stripped: a default of blanks must stay. The output
  must have none either, and no declaration on the placeholder, which is found by its exact text.
-->
<xsl:stylesheet version="1.0"
                xmlns:xsl="http://www.w3.org/1999/XSL/Transform"
                xmlns:qarv="http://schemas.tabrinx.example/10.3"
                xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance"
                xmlns:xs="http://www.w3.org/2001/XMLSchema">

  <xsl:template match="@* | node()">
    <xsl:copy><xsl:apply-templates select="@* | node()"/></xsl:copy>
  </xsl:template>

  <!-- A field, alone or in a table -->

  <xsl:template match="Field | qarv:Field">
    <GPFieldInfoEx><xsl:apply-templates select="@* | node()"/></GPFieldInfoEx>
  </xsl:template>

  <xsl:template match="Type">
    <FieldType><xsl:apply-templates select="@* | node()"/></FieldType>
  </xsl:template>

  <xsl:template match="GeometryDef"/>

  <xsl:template match="Domain">
    <DomainName><xsl:value-of select="DomainName"/></DomainName>
  </xsl:template>

  <xsl:template match="DefaultValue[@xsi:type = 'xs:double']">
    <DefaultValueNumeric><xsl:apply-templates/></DefaultValueNumeric>
  </xsl:template>

  <xsl:template match="DefaultValue[@xsi:type = 'xs:string']">
    <DefaultValueString><xsl:apply-templates/></DefaultValueString>
  </xsl:template>

  <!-- A table or feature class -->

  <xsl:template match="qarv:DataElement[@xsi:type = 'qarv:DETable']">
    <qarv:DETableInfo><xsl:apply-templates select="@* | node()"/></qarv:DETableInfo>
  </xsl:template>

  <xsl:template match="qarv:DataElement[@xsi:type = 'qarv:DEFeatureClass']">
    <qarv:DEFeatureClassInfo><xsl:apply-templates select="@* | node()"/></qarv:DEFeatureClassInfo>
  </xsl:template>

  <xsl:template match="Fields">
    <GPFieldInfoExs><xsl:apply-templates select="@* | node()"/></GPFieldInfoExs>
  </xsl:template>

  <xsl:template match="FieldArray">
    <xsl:apply-templates select="Field"/>
  </xsl:template>

  <xsl:template match="Indexes | Metadata | MetadataRetrieved | DSID"/>

  <xsl:template match="DatasetType">
    <DatasetType><xsl:value-of select="."/></DatasetType>
    <DSIDPLACEHOLDER/>
  </xsl:template>

</xsl:stylesheet>
