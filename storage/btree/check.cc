// Diagnostics of the B-tree. A line of a trace file is "<letter>,<key>,<object id>" in UTF-8, with
// the letter I for an insertion, D for a deletion and B for an insertion in load mode.

#include <charconv>
#include <string>
#include <vector>

#include "platform/debug_output.h"
#include "storage/btree/mt_index.h"
#include "system/text/text_format.h"

namespace tabrinx {
namespace {

// One walk over an open file, which looks at every node once however it is linked.
class TreeValidator {
 public:
  // Index 0 stands for no node and the highest index equals the node count, so one flag more than
  // there are nodes is needed.
  TreeValidator(MTPageFile& pages, const MTKeyFormat& format)
      : m_pages(pages), m_format(format), m_isActive(pages.GetNodeCount() + 1) {}

  bool Run() {
    MTNode root;
    if (!Read(MTPageFile::kRootIndex, &root)) return false;
    ValidateNode(root, 0);
    // This comes after the walk, because it holds the free nodes against the flags that the walk
    // has set.
    ValidateFreeNodes();
    return m_valid;
  }

 private:
  template <class... Arguments>
  void Report(TextView format, const Arguments&... arguments) {
    WriteDebugOutput(FormatText(format, arguments...));
    // Findings worded as warnings count too. The extra key in an internal node is tolerated, and
    // so goes to WriteDebugOutput() directly.
    m_valid = false;
  }

  bool Read(uint32_t index, MTNode* node) {
    if (SUCCEEDED(m_pages.ReadNode(index, node))) return true;
    Report(u"Error: Cannot read node %d.\n", index);
    return false;
  }

  void ValidateNode(const MTNode& node, uint32_t level) {
    if (m_isActive[node.GetNodeIndex()]) return;
    // Set before the descent, so that a ring of nodes ends here. The flag also skips a left child
    // that was already visited as the last child of the brother before.
    m_isActive[node.GetNodeIndex()] = true;
    if (node.Underflows()) Report(u"Warning: Underflow in node %d.\n", node.GetNodeIndex());
    if (node.IsInternal() != (level + 1 < m_pages.GetHeader().numLevels)) {
      Report(u"Error: Node %d is on the wrong level.\n", node.GetNodeIndex());
    } else if (node.IsInternal()) {
      ValidateInternalNode(node, level);
    } else {
      ValidateLeaf(node);
    }
  }

  // The leaves are met in order, so each first entry is held against the leaf before.
  void ValidateLeaf(const MTNode& leaf) {
    for (uint32_t i = 0; i < leaf.GetKeyCount(); ++i) {
      const uint32_t id = leaf.Value(i);
      // Under equal keys the object ids must rise: after (k, 5), another (k, 5) is a duplicate and
      // (k, 4) is disorder. The very first entry counts as greater.
      const int order =
          m_previousKey ? m_format.Compare(leaf.Key(i), m_format.View(*m_previousKey)) : 1;
      if (order < 0 || (order == 0 && id < m_previousId)) {
        Report(u"Error: Disorder in leaf node %d.\n", leaf.GetNodeIndex());
      } else if (order == 0 && id == m_previousId) {
        Report(u"Error: Duplicate ID %d in in leaf node %d.\n", id, leaf.GetNodeIndex());
      }
      // Kept as a key of its own, because the leaf goes out of scope before the next one is read.
      m_previousKey = m_format.WithPadding(leaf.Key(i));
      m_previousId = id;
    }
  }

  void ValidateInternalNode(const MTNode& node, uint32_t level) {
    const uint32_t self = node.GetNodeIndex();
    // There is one child more than there are keys. In a node with a right brother, the last child
    // is visited here, just in its place in the leaf order, although it belongs to the brother.
    for (uint32_t i = 0; i <= node.GetKeyCount(); ++i) {
      const uint32_t index = node.Child(i);
      if (index == 0 && i == node.GetKeyCount()) {
        WriteDebugOutput(FormatText(u"Warning: Extra key in internal node %d.\n", self));
        return;
      }
      // ValidateNode() looks the child up in m_isActive, so the index must lie within it.
      if (index == 0 || index == self || index > m_pages.GetNodeCount()) {
        Report(u"Error: Invalid index value %d in internal node %d.\n", index, self);
        return;
      }
      MTNode child;
      if (!Read(index, &child)) return;
      ValidateNode(child, level + 1);
      if (i < node.GetKeyCount()) ValidateEntry(node, i, child);
    }
    MTNode brother;
    if (!node.IsLastNode() && Read(node.GetNextNodeIndex(), &brother) &&
        brother.GetLeftIndex() != node.Child(node.GetKeyCount())) {
      Report(u"Error: Invalid index value %d in internal node %d.\n", brother.GetLeftIndex(),
             brother.GetNodeIndex());
    }
  }

  void ValidateEntry(const MTNode& node, uint32_t i, const MTNode& leftChild) {
    const uint32_t self = node.GetNodeIndex();
    // Entry i stands between the children i and i + 1, so its value has to be the node that child
    // i links to.
    if (node.Value(i) != leftChild.GetNextNodeIndex()) {
      Report(u"Error: Missing child %ld in internal node %ld.", leftChild.GetNextNodeIndex(), self);
    }
    if (i > 0 && m_format.Compare(node.Key(i), node.Key(i - 1)) < 0) {
      Report(u"Error: Disorder in internal node %d.\n", self);
    }
    // A separator that is too low hides entries: with 5 above a child that ends in 7,
    // ChooseChild() leads a search for 6 to the next child. An empty child has no last key and
    // gets the warning.
    const int order = leftChild.IsEmpty() ? 1 : m_format.Compare(node.Key(i), leftChild.LastKey());
    if (order == 0) return;
    Report(order < 0 ? u"Error: High key of node %d is greater than matching key in parent %d.\n"
                     : u"Warning: High key of node %d is less than matching key in parent %d.\n",
           leftChild.GetNodeIndex(), self);
  }

  void ValidateFreeNodes() {
    MTNode node;
    uint32_t steps = 0;
    for (uint32_t index = m_pages.GetHeader().firstFreeNode; index != 0 && Read(index, &node);
         index = node.GetNextNodeIndex()) {
      // A list without a ring cannot take more steps than the file has nodes.
      if (++steps > m_pages.GetNodeCount()) return Report(u"Free node %ld is in a ring!\n", index);
      if (!node.IsEmpty()) Report(u"Free node %ld not empty!\n", index);
      if (m_isActive[index]) Report(u"Free node %ld is an active node!\n", index);
    }
  }

  MTPageFile& m_pages;
  const MTKeyFormat& m_format;
  std::vector<bool> m_isActive;
  std::optional<MTKey> m_previousKey;
  uint32_t m_previousId = 0;
  bool m_valid = true;
};

std::u16string KeyToText(const MTKeyFormat& format, const MTKey& key) {
  const Variant value = format.Decode(format.View(key));
  if (format.IsText()) return std::u16string(value.Text());
  // Written as an integer, since a double cannot hold every whole number beyond 2^53.
  if (value.vt == VT_I8) return FormatText(u"%I64d", value.llVal);
  return FormatText(u"%.15g", value.ToDouble());
}

template <class T>
bool ParseNumber(std::string_view text, T* number) {
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), *number);
  // The whole text must be the number, so "12x" and an empty text fail, and so does a carriage
  // return left at the end of a line.
  return error == std::errc() && end == text.data() + text.size();
}

HRESULT KeyFromText(const MTKeyFormat& format, std::string_view text, MTKey* key) {
  Variant value(0.0);
  if (format.IsText()) {
    value.SetText(FromUtf8(text));
  } else if (format.Type() == mtTypeInt64) {
    value.vt = VT_I8;
    if (!ParseNumber(text, &value.llVal)) return E_UNEXPECTED;
  } else if (!ParseNumber(text, &value.dblVal)) {
    return E_UNEXPECTED;
  }
  return format.Encode(value, key);
}

}  // namespace

bool MTIndexNG::Validate() {
  // A failure of WithFile() reads as invalid too, so false alone does not prove a damaged tree.
  return S_OK == WithFile(FileAccess::kRead,
                          [&] { return TreeValidator(m_pages, m_format).Run() ? S_OK : S_FALSE; });
}

void MTIndexNG::Trace(char operation, const MTKey& key, uint32_t objectId) {
  if (!m_traceFile.IsOpen() &&
      !m_traceFile.Open(FileAccess::kWrite, FileShare::kReadWrite, FileDisposition::kOpenAlways)) {
    return;
  }
  const std::string line =
      ToUtf8(FormatText(u"%c,%s,%ld\n", operation, KeyToText(m_format, key), objectId));
  // Others may write to the file while it is open, so the end is sought anew for each line.
  if (m_traceFile.Seek(0, SeekOrigin::kEnd)) m_traceFile.Write(line.data(), line.size());
}

HRESULT MTIndexNG::ReplayTrace(std::u16string_view path) {
  File file(path);
  std::vector<uint8_t> bytes;
  if (!file.Open(FileAccess::kRead, FileShare::kReadWrite, FileDisposition::kOpenExisting) ||
      !file.ReadAll(&bytes)) {
    return E_FAIL;
  }
  // Replayed operations must not be traced again. The old setting comes back below even when a
  // line fails.
  const bool wasTracing = std::exchange(m_tracing, false);
  HRESULT result = S_OK;
  for (std::string_view rest(reinterpret_cast<const char*>(bytes.data()), bytes.size());
       !rest.empty() && SUCCEEDED(result);) {
    const std::string_view line = rest.substr(0, rest.find('\n'));
    // The last line may lack its line feed: for "I,5,7", size() + 1 is 6 but only 5 characters are
    // left.
    rest.remove_prefix(std::min(line.size() + 1, rest.size()));
    result = ReplayLine(line);
  }
  m_tracing = wasTracing;
  RETURN_IF_FAILED(result);
  // A trace that ends with B lines leaves a load open, which is finished here.
  return m_loader != nullptr ? FinishBuild() : S_OK;
}

HRESULT MTIndexNG::ReplayLine(std::string_view line) {
  // A text key may hold commas of its own.
  const size_t lastComma = line.rfind(',');
  uint32_t objectId = 0;
  // "I,a,b,42" has its first comma at 1 and its last at 5, so the key is the 3 characters "a,b"
  // and the id is 42. When the comma at 1 is also the last, there is no id.
  if (line.find(',') != 1 || lastComma == 1 ||
      !ParseNumber(line.substr(lastComma + 1), &objectId)) {
    return E_UNEXPECTED;
  }
  MTKey key;
  RETURN_IF_FAILED(KeyFromText(m_format, line.substr(2, lastComma - 2), &key));

  const char operation = line[0];
  if (operation != 'B' && operation != 'I' && operation != 'D') return E_UNEXPECTED;
  // One load covers a run of B lines, and the first line with another letter closes it before its
  // own change. An unknown letter was turned down before it could do so.
  if (operation == 'B' && m_loader == nullptr) RETURN_IF_FAILED(PrepareBuild());
  if (operation != 'B' && m_loader != nullptr) RETURN_IF_FAILED(FinishBuild());
  return operation == 'D' ? DeleteKey(key, objectId) : InsertKey(key, objectId);
}

}  // namespace tabrinx
