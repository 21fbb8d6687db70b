/*
 * Sends sample texts to the Python engine in one child process and compares the names and account
 * numbers it finds with the expected pieces. The embedded program writes a tiny word list into a
 * temporary folder, loads it from there as the Latin name finder, and lends that finder's word
 * check to the label finder. Samples travel as JSON on standard input, grouped by kind, and the
 * answers come back as JSON on standard output under the same kinds. All samples share one Python
 * process, so a single exception there fails the whole test.
 */
import { execFileSync } from "node:child_process";
import { mkdtempDisposableSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect, test } from "vitest";

/** What finds names without a model, with a few words in place of the lists. `tests/torture/redaction.ts` has the rest. */
const PROGRAM = `
import json, sys
source, folder = sys.argv[1:]
sys.path.insert(0, source)
from desensitization_engine.labels import LabelledNames, find_accounts, find_parted_names
from desensitization_engine.latin import COMMON, FAMILY, GIVEN, ORDINARY, LatinNames, write_names
from desensitization_engine.lines import Joined
from desensitization_engine.markup import MarkupDocument
from desensitization_engine.ruled_tables import DrawnTable
from desensitization_engine.text_files import TextDocument

words = dict.fromkeys("José John Anna".split(), GIVEN | COMMON) | dict.fromkeys("García Müller Hong Kong".split(), FAMILY)
words |= dict.fromkeys("Cage Dear Public License Price".split(), ORDINARY) | {"Street": 0}
write_names(words, folder)
latin = LatinNames(folder)
labels = LabelledNames(lambda word: word not in ("客服", "以下没有其他内容"), latin.is_name)

def read(document):
    fragments = [(each.text, each.cells) for each in document.fragments]
    return [fragments[index][0][start:end] for index, start, end in labels.find_among(fragments)]

def read_column(texts):
    table = DrawnTable()
    return [texts[index][start:end] for index, start, end in labels.find_among([(text, [(table, 1, row)]) for row, text in enumerate(texts)])]

def read_parted(document):
    fragments = [(each.text, each.cells) for each in document.fragments]
    return [fragments[index][0][start:end] for index, start, end in find_parted_names(fragments, lambda text: text in "王李")]

def read_accounts(document):
    fragments = [(each.text, each.cells) for each in document.fragments]
    return [fragments[index][0][start:end] for index, start, end in find_accounts(fragments)]

def cut(text, places):
    return [text[start:end] for start, end in places]

request = json.load(sys.stdin)
print(json.dumps({
    "latin": [cut(text, latin.find(text)) for text in request["latin"]],
    "labels": [cut(text.original, (text.place(*place) for place in labels.find(text.plain))) for text in map(Joined, request["labels"])],
    "tables": [read(MarkupDocument(text, True)) for text in request["tables"]],
    "parted": [read_parted(MarkupDocument(text, True) if text[0] == "<" else TextDocument(text, ".csv")) for text in request["parted"]],
    "accounts": [read_accounts(MarkupDocument(text, True) if text[0] == "<" else TextDocument(text, ".csv")) for text in request["accounts"]],
    "pictures": [read_column(text.split("|")) for text in request["pictures"]],
}))
`;

// The finders return positions, and the program cuts the pieces out of the texts, so an end that
// is one character off shows as a wrong piece. For labels the search runs on `text.plain` and its
// places are mapped back to `text.original`, so expected pieces are spelled as in the sample.
test("names stand out by lists of them, and by what they stand beside or under", () => {
  // Each key is an input and its value lists the pieces to be found, in the order of the finder;
  // an empty list means that nothing may be found. Under `parted` that order goes down one column
  // before the next: 王, 李, then 文化, 丽娟. In `pictures`, "|" separates the rows of a single column.
  const expected = {
    latin: {
      "发给José García。": ["José García"],
      "Dear Anna, ask John F. Kennedy or Xhelal Müller-Lüdenscheidt.": [
        "John F. Kennedy",
        "Xhelal Müller-Lüdenscheidt",
      ],
      "13800138000Anna Müller13900139000, A1234Anna Müller": ["Anna Müller"],
      "John Cage's music, by John van der Berg": ["John Cage", "John van der Berg"],
      "VALUES ('Anna Müller','x'), d'Anna Müller": ["Anna Müller"],
      "Hong Kong and the GNU General Public License, John Street, JavaScript Müller, anna@John Cage": [],
    },
    labels: {
      "姓名:阿依古丽,性别:女": ["阿依古丽"],
      "联系人: 张 伟 电话:138,联系人:客服": ["张 伟"],
      "Name: Xhelal Qorri Phone: 123, File name: Xhelal Qorri": ["Xhelal Qorri"],
      "id,first_name,lastName,file_name\n1,Anna,Müller,John\n": ["Anna", "Müller"],
      '序号,姓名,金额\n1,阿依古丽,2\n2,"热依扎",3\n': ["阿依古丽", "热依扎"],
      // Its lines are as wide as those of a text that goes on in the next one.
      "名单\n编号,姓名,部门,电话\n1,阿依古丽,财务部,13800138000\n2,热依扎,市场部,13900139000\n3,买买提,市场部,13900139001":
        ["阿依古丽", "热依扎", "买买提"],
      "姓名\n阿依古丽\n热依扎\n电话\n热依扎": ["阿依古丽", "热依扎"],
      "姓名:欧阳𬭎,联系人:刘〇,经办人:𫍯䶮": ["欧阳𬭎", "刘〇", "𫍯䶮"],
      如需联系人工客服: [],
    },
    tables: {
      "<table><tr><th colspan=2>Name<th>Price<tr><td>1<td>Xhelal Qorri<td>2<tr><td>Xhelal Qorri<td><td>3</table>":
        ["Xhelal Qorri"],
      // Browsers write some characters as the radicals that look like them.
      "<table><tr><th>客⼾姓名<tr><td>阿依古丽&nbsp;</table>": ["阿依古丽"],
      "<table><tr><th>Name<tr><td>Xhe<br>lal<br>Qor<br>ri</table>": ["Xhe\nlal\nQor\nri"],
      "<table><tr><th>姓名 Nam<br>e<tr><td>Xhelal Q<br>orri</table>": ["Xhelal Q\norri"],
      "<table><tr><td>姓名</td><td>阿依古丽</td><td>单位</td><td>热依扎</td></tr></table>": ["阿依古丽"],
    },
    parted: {
      "<table><tr><th>姓<th>名<th>部门<tr><td>王<td>文化<td>财务部<tr><td>李<td>丽娟<td>合计</table>": [
        "王",
        "李",
        "文化",
        "丽娟",
      ],
      "编号,姓,名\n1,王,文化\n": ["王", "文化"],
      // A form, whose labels are set wide.
      "<table><tr><td>姓<td>名<td>王文化<tr><td>性<td>别<td>男</table>": [],
    },
    accounts: {
      "<table><tr><th>公司<th>银行账号<tr><td>甲<td>7654321098765432<tr><td>乙<td>工商银行 0200 0033 1902 0123 456</table>":
        ["7654321098765432", "0200 0033 1902 0123 456"],
      "订单号,账号\n202412280837,7654321098765432\n": ["7654321098765432"],
    },
    pictures: {
      // Among many names, what was misread or couldn't be read is one, too.
      "姓名|陈静|郑兰|李梓晓|周文|徐洋|冯伟|陈立|林桂|杨梅|于丽|唐军|闻人了噬钧|\ufffd|以下没有其他内容":
        "陈静 郑兰 李梓晓 周文 徐洋 冯伟 陈立 林桂 杨梅 于丽 唐军 闻人了噬钧 \ufffd".split(" "),
      // Two cells, between which the rule is faint.
      "姓名|陈静|郑兰|李梓晓|周文|徐洋|冯伟|上官东或\n夏侯尽":
        "陈静 郑兰 李梓晓 周文 徐洋 冯伟 上官东或\n夏侯尽".split(" "),
      "姓名|陈静|郑兰|\ufffd": ["陈静", "郑兰"],
      "姓名|买买\n提江": ["买买\n提江"],
    },
  };
  // The folder has to outlive the Python process, which writes and reads the word list in it.
  // `using` removes it when the test ends, also when a step below throws.
  using folder = mkdtempDisposableSync(path.join(tmpdir(), "corvane-names-"));
  // Only the inputs are sent, never the expected pieces. The program looks up each kind by name,
  // so a new kind needs an entry in its output too.
  const input = JSON.stringify(
    Object.fromEntries(Object.entries(expected).map(([kind, cases]) => [kind, Object.keys(cases)])),
  );
  const source = path.join(import.meta.dirname, "engine/src");
  // `-I` keeps Python's environment variables and the user's packages out, so the engine is found
  // only through the path that the program inserts itself. `-B` leaves no bytecode files among the
  // sources. A failing exit status throws here, before any comparison.
  const output = execFileSync("python3", ["-I", "-B", "-c", PROGRAM, source, folder.path], {
    input,
    encoding: "utf8",
  });
  // Keys and values of one object come in the same order, so the answer at an index belongs to the
  // sample at that index.
  expect(JSON.parse(output)).toEqual(
    Object.fromEntries(Object.entries(expected).map(([kind, cases]) => [kind, Object.values(cases)])),
  );
});
