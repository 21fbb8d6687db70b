"""Finds names and accounts by what they stand beside or under, such as "姓名", "联系人", "Name" or "银行账号"."""

import itertools
import math
import re

from .latin import CAPITALISED
from .lines import CELL_END
from .patterns import HAN, to_half_width
from .ruled_tables import UNREAD, DrawnTable

_H = rf"[{HAN}]"
_LABEL = (
    rf"(?:{_H}{{0,6}}(?:姓名|联系人|联络人|负责人|经办人|申请人|收件人|收货人|寄件人|发件人|代表人|代理人|监护人|持卡人|借款人|担保人|承租人|出租人"
    r"|投保人|被保险人|受益人|报告人|填表人|审批人|审核人|签收人|委托人|当事人)|名字"
    # Databases write "last_name" and "lastName".
    r"|(?:(?i:your|full|first|last|family|given|contact|customer|client|patient|employee|applicant)(?:'s)?[ _]?)?(?:Name|name|NAME)"
    r"|(?i:surname)|Contact [Pp]erson)"
)
_ACCOUNT_LABEL = (
    rf"(?:{_H}{{0,8}}[账帐](?:号|户)(?:号码)?|{_H}{{0,4}}(?:银行|储蓄|信用|借记|工资)卡号?"
    r"|(?:Bank )?(?:(?<=Bank )account|Account|ACCOUNT|A/C|Acct)\.?(?: (?:No|NO|Number|number|#))?\.?)"
)
# As long as banks make them.
_ACCOUNT = re.compile(r"(?<!\d)\d(?:[-\s]?\d){11,21}(?![-\s]?\d)")
# They stand where a name might, begin like one, and belong to the next label.
_HEADINGS = (
    "单位 单价 单号 金额 时间 时长 时段 年龄 年级 年份 毕业 成绩 成员 成本 车牌 车型 车号 方式 方向 高度 项目 班级 班次 家庭 家长 来源 房号 房间 应付 应收 "
    "余额 产品 全部 关系 计划 容量 温度 经理 经办 常用 通讯 通知 包装 双方 查询 强度 卡号 党派 文化 文件 安排 路线 万元 水平 尺寸 职务 职位 职称 "
    "电话 手机 性别 部门 地址 身份证 联系 邮箱 邮件 日期 出生 民族 籍贯 备注 编号 公司 岗位 学历 签字 签名 盖章"
).split()
_HEADING = "|".join(_HEADINGS)
_CHINESE = re.compile(
    rf"(?!{_HEADING}){_H}{{1,8}}(?:[·•]{_H}{{1,8}}){{1,3}}|(?!{_HEADING}){_H}(?:{_H}{{1,7}}?|(?: {_H}){{1,2}})(?=$|[^{HAN}]|{_HEADING})"
)
# Whatever stands among many names, but for what lists end with.
_LIKE_NAME = re.compile(rf"(?!{_HEADING}|[合总小共]计|平均|同上|以[上下]|[空暂]?[无缺白]){_H}{{2,5}}(?<![部处科室组司])")
_PART_OF_NAME = re.compile(rf"\s*(?![合总小共]计|平均|同上|以[上下]|[空暂]?[无缺白]){_H}{{1,4}}\s*")
_PARTED_HEAD = re.compile(rf"(?:^|(?<=[{CELL_END}\n]))姓{CELL_END}名(?=[{CELL_END}\r\n]|$)")
_FEWEST_SURNAMES = 0.7
# In the wide space of a name with two characters, a stain looks like a sign.
_STAIN = re.compile(r"[\W_]")
_NAMES_PER_OTHER = 5
_NEXT_LINE = re.compile(r"\s*\n\s*")
_MAX_LENGTH = 60
_MAX_LINES_OF_NAME = 5
_AROUND_NAME = ' "*\r\n\u00a0'
_MAX_COLUMNS = 20
# As far into a line, labels head columns.
_MAX_LINE = 2_000

# Other things have names, too: "File name: …".
_BESIDE = re.compile(rf"(?<!\w)(?<![A-Za-z] ){_LABEL} ?: ?")
# In sentences, where much begins with what one party ought to do.
_SAID = re.compile(rf"(?:{_LABEL}[是为]?|[甲乙丙丁]方)(?!应)({_H}{{2,4}})(?=[,;。、()与和及])")
_SEPARATORS = "\t,;|"
_CELL_END = re.compile(rf"[{_SEPARATORS}\n]|\Z")
_QUOTED = re.compile(r'"(?:[^"]|"")*"')


def _may_be_name(text):
    """Of what was read in a picture. Where the rule between two cells is faint, both are one."""
    return text == UNREAD or any(all(_LIKE_NAME.fullmatch(_STAIN.sub("", part)) for part in parts) for parts in ([text], text.split("\n")))


class _Labels:
    """What one kind of labels tells of the texts beside and below them."""

    def __init__(self, label):
        # Firms in two countries write "姓名 Name" or "Name (姓名)". In a narrow column, its end may be read apart.
        label = rf"{label}(?: ?[/(（]? ?(?:{label}|Nam?)[)）]?)?"
        self._label = re.compile(rf"\s*{label}\s*[:*]?\s*")
        self._head = re.compile(rf"(?:^|(?<=[{_SEPARATORS}]))[ \"*]*{label}[ \"*:]*(?=[{_SEPARATORS}\r]|$)", re.MULTILINE)

    def is_label(self, text):
        # In a narrow column, it may go on in the next line.
        return len(text) <= _MAX_LENGTH and self._label.fullmatch(to_half_width(_NEXT_LINE.sub("", text.strip()))) is not None

    def find_in_lists(self, text, find):
        """`find` tells where a cell or a line holds what the label says."""
        read = {}
        for match in self._head.finditer(text):
            before, after = text[max(0, match.start() - 1) : match.start()], text[match.end() : match.end() + 1]
            separator = next((sign for sign in (after, before) if sign and sign in _SEPARATORS), None)
            if separator and separator == after:
                start, end = match.end() + 1, _CELL_END.search(text, match.end() + 1).start()
                if place := find(text[start:end]):
                    yield start + place[0], start + place[1]
            line = text.rfind("\n", max(0, match.start() - _MAX_LINE), match.start()) + 1
            if match.start() - line > _MAX_LINE:
                continue
            column = text.count(separator, line, match.start()) if separator else 0
            if match.start() >= read.get((separator, column), 0) and len(read) < _MAX_COLUMNS:
                read[separator, column] = yield from self._find_below(text, match.end(), separator, column, find)

    def _find_below(self, text, position, separator, column, find):
        """Gives where the column ends."""
        while position := text.find("\n", position) + 1:
            end = text.find("\n", position)
            cells = _split(text[position : end if end >= 0 else len(text)], separator)
            start, cell = cells[column] if column < len(cells) else (0, "")
            place = find(cell)
            if self.is_label(cell) or (len(cells) < 2 if separator else not place):
                return position
            if place:
                yield position + start + place[0], position + start + place[1]
        return len(text)

    def told(self, fragments):
        """Gives the indexes of the fragments beside a label or below one in a table, and that column."""
        heads = {}
        for text, cells in fragments:
            if cells and self.is_label(text):
                for table, column, row in cells:
                    heads[table, column] = min(row, heads.get((table, column), math.inf))
        is_beside = False
        for index, (text, cells) in enumerate(fragments):
            is_heading = self.is_label(text)
            column = next((cell[:2] for cell in cells if cell[2] > heads.get(cell[:2], math.inf)), None)
            if not is_heading and (is_beside or column):
                yield index, column
            is_beside = is_heading


_NAMES, _ACCOUNTS = _Labels(_LABEL), _Labels(_ACCOUNT_LABEL)


def is_label(text):
    """Whether it only says what stands beside or below it."""
    return _NAMES.is_label(text) or _ACCOUNTS.is_label(text)


def find_accounts(fragments):
    """Accounts have no form of their own. Gives the fragments that hold some, with their places."""

    def find(text):
        match = _ACCOUNT.search(text)
        return match and match.span()

    for index, (text, _) in enumerate(fragments):
        yield from ((index, *place) for place in _ACCOUNTS.find_in_lists(text, find))
    for index, _ in _ACCOUNTS.told(fragments):
        if place := find(fragments[index][0]):
            yield index, *place


class LabelledNames:
    """
    `is_chinese` and `is_latin` tell whether a text that could be a name is one, and `is_certain` whether it can't be
    anything else.
    """

    def __init__(self, is_chinese, is_latin, is_certain=lambda word: False):
        self._is_chinese = is_chinese
        self._is_certain = is_certain
        self._is_latin = is_latin

    def _name_at(self, text, start):
        """Where a name ends that begins here."""
        if (match := _CHINESE.match(text, start)) and self._is_chinese(match[0].replace(" ", "")):
            return match.end()
        if match := CAPITALISED.match(text, start):
            end = match.end()
            if text[end : end + 1] == ":":
                # The next label begins in the same line.
                end = start + max(match[0].rfind(" "), 0)
            if end > start and self._is_latin(text[start:end]):
                return end
        return None

    def _whole(self, text):
        """The name that a cell or a line consists of."""
        start = len(text) - len(text.lstrip(_AROUND_NAME))
        end = len(text.rstrip(_AROUND_NAME))
        return (start, end) if start < end <= start + _MAX_LENGTH and self._name_at(text[:end], start) == end else None

    def _whole_cell(self, text):
        """The same also where a narrow column has the name go on in the next line."""
        place = self._whole(text)
        if place or "\n" not in text:
            return place
        lines = _NEXT_LINE.split(text.strip(_AROUND_NAME))
        if len(lines) > _MAX_LINES_OF_NAME:
            return None
        # A name in Latin script may be cut between its words or in one.
        for ends in itertools.product((" ", "") if text.isascii() else ("",), repeat=len(lines) - 1):
            joined = "".join(itertools.chain(*zip(lines, (*ends, ""))))
            if self._whole(joined) == (0, len(joined)):
                return 0, len(text)
        return None

    def find(self, text):
        """Gives the places of names in one text."""
        for match in _BESIDE.finditer(text):
            if end := self._name_at(text, match.end()):
                yield match.end(), end
        for match in _SAID.finditer(text):
            if self._is_certain(match[1]):
                yield match.span(1)
        yield from _NAMES.find_in_lists(text, self._whole)

    def find_among(self, fragments):
        """Gives the fragments that are names as a whole, with their places: beside a label, or below in a table."""
        columns = {}
        for index, column in _NAMES.told(fragments):
            text = fragments[index][0]
            place = self._whole_cell(text)
            if place:
                yield index, *place
            if column:
                names, others = columns.setdefault(column, ([], []))
                if place:
                    names.append(index)
                elif isinstance(column[0], DrawnTable) and _may_be_name(text):
                    others.append(index)
        for names, others in columns.values():
            if len(names) > _NAMES_PER_OTHER * len(others):
                # They are names that were misread.
                yield from ((index, 0, len(fragments[index][0])) for index in others)


def find_parted_names(fragments, is_surname):
    """Gives the places of surnames and first names that stand in columns of their own, below "姓" and "名"."""
    cells = [(text, index, 0, place) for index, (text, places) in enumerate(fragments) for place in places]
    for index, (text, _) in enumerate(fragments):
        if _PARTED_HEAD.search(text):
            for row, line in enumerate(re.finditer(r"[^\n]*", text)):
                cells += ((cell, index, line.start() + start, (index, column, row)) for column, (start, cell) in enumerate(_split(line[0], CELL_END)))
    heads = {}
    for text, _, _, (table, column, row) in cells:
        if (part := text.strip()) in ("姓", "名"):
            heads.setdefault((table, row), {})[part] = column
    columns = {(table, column): (row, part) for (table, row), parts in heads.items() if len(parts) == 2 for part, column in parts.items()}
    below = {}
    for text, index, start, (table, column, row) in cells if columns else ():
        head = columns.get((table, column))
        if head and row > head[0] and _PART_OF_NAME.fullmatch(text):
            below.setdefault((table, head[0]), {"姓": [], "名": []})[head[1]].append((text.strip(), (index, start, start + len(text))))
    for parts in below.values():
        surnames = sum(is_surname(text) for text, _ in parts["姓"])
        # The labels of a form are set like these columns, too.
        if surnames > _FEWEST_SURNAMES * len(parts["姓"]):
            yield from (place for _, place in (*parts["姓"], *parts["名"]))


def _split(line, separator):
    """The cells of a line with their places."""
    if separator is None:
        return [(0, line)]
    if '"' in line:
        # What is quoted may hold separators.
        line = _QUOTED.sub(lambda match: re.sub(f"[{_SEPARATORS}]", " ", match[0]), line)
    cells, position = [], 0
    for cell in line.split(separator):
        cells.append((position, cell))
        position += len(cell) + 1
    return cells
