"""Finds names by what they stand beside or under, such as "姓名", "联系人" or "Name"."""

import math
import re

from .latin import CAPITALISED
from .patterns import HAN, to_half_width
from .ruled_tables import UNREAD, DrawnTable

_H = rf"[{HAN}]"
_LABEL = (
    rf"(?:{_H}{{0,6}}(?:姓名|联系人|联络人|负责人|经办人|申请人|收件人|收货人|寄件人|发件人|代表人|代理人|监护人|持卡人|借款人|担保人|承租人|出租人"
    r"|投保人|被保险人|受益人|报告人|填表人|审批人|审核人|签收人|委托人|当事人)|名字"
    r"|(?:(?:Your|Full|First|Last|Family|Given|Contact|Customer|Client|Patient|Employee|Applicant)(?:'s)? )?(?:Name|name|NAME)|Surname|Contact [Pp]erson)"
)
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
# In the wide space of a name with two characters, a stain looks like a sign.
_STAIN = re.compile(r"[\W_]")
_NAMES_PER_OTHER = 5
_NEXT_LINE = re.compile(r"\s*\n\s*")
_MAX_LENGTH = 60
_AROUND_NAME = ' "*\r\n\u00a0'
_MAX_COLUMNS = 20
# As far into a line, labels head columns.
_MAX_LINE = 2_000

_IS_LABEL = re.compile(rf"\s*{_LABEL}\s*[:*]?\s*")
# Other things have names, too: "File name: …".
_BESIDE = re.compile(rf"(?<!\w)(?<![A-Za-z] ){_LABEL} ?: ?")
# In sentences, where much begins with what one party ought to do.
_SAID = re.compile(rf"(?:{_LABEL}[是为]?|[甲乙丙丁]方)(?!应)({_H}{{2,4}})(?=[,;。、()与和及])")
_SEPARATORS = "\t,;|"
_HEAD = re.compile(rf"(?:^|(?<=[{_SEPARATORS}]))[ \"*]*{_LABEL}[ \"*:]*(?=[{_SEPARATORS}\r]|$)", re.MULTILINE)
_CELL_END = re.compile(rf"[{_SEPARATORS}\n]|\Z")
_QUOTED = re.compile(r'"(?:[^"]|"")*"')


def is_label(text):
    """Whether it only says that a name stands beside or below it."""
    return len(text) <= _MAX_LENGTH and _IS_LABEL.fullmatch(to_half_width(text)) is not None


def _may_be_name(text):
    """Of what was read in a picture. Where the rule between two cells is faint, both are one."""
    return text == UNREAD or any(all(_LIKE_NAME.fullmatch(_STAIN.sub("", part)) for part in parts) for parts in ([text], text.split("\n")))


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
        joined = _NEXT_LINE.sub(" " if text.isascii() else "", text.strip(_AROUND_NAME))
        return (0, len(text)) if self._whole(joined) == (0, len(joined)) else None

    def find(self, text):
        """Gives the places of names in one text."""
        for match in _BESIDE.finditer(text):
            if end := self._name_at(text, match.end()):
                yield match.end(), end
        for match in _SAID.finditer(text):
            if self._is_certain(match[1]):
                yield match.span(1)
        read = {}
        for match in _HEAD.finditer(text):
            before, after = text[max(0, match.start() - 1) : match.start()], text[match.end() : match.end() + 1]
            separator = next((sign for sign in (after, before) if sign and sign in _SEPARATORS), None)
            if separator and separator == after:
                start, end = match.end() + 1, _CELL_END.search(text, match.end() + 1).start()
                if place := self._whole(text[start:end]):
                    yield start + place[0], start + place[1]
            line = text.rfind("\n", max(0, match.start() - _MAX_LINE), match.start()) + 1
            if match.start() - line > _MAX_LINE:
                continue
            column = text.count(separator, line, match.start()) if separator else 0
            if match.start() >= read.get((separator, column), 0) and len(read) < _MAX_COLUMNS:
                read[separator, column] = yield from self._find_below(text, match.end(), separator, column)

    def _find_below(self, text, position, separator, column):
        """Gives where the column ends."""
        while position := text.find("\n", position) + 1:
            end = text.find("\n", position)
            cells = _split(text[position : end if end >= 0 else len(text)], separator)
            start, cell = cells[column] if column < len(cells) else (0, "")
            place = self._whole(cell)
            if is_label(cell) or (len(cells) < 2 if separator else not place):
                return position
            if place:
                yield position + start + place[0], position + start + place[1]
        return len(text)

    def find_among(self, fragments):
        """Gives the fragments that are names as a whole, with their places: beside a label, or below in a table."""
        heads = {}
        for text, cells in fragments:
            if cells and is_label(text):
                for table, column, row in cells:
                    heads[table, column] = min(row, heads.get((table, column), math.inf))
        is_beside = False
        columns = {}
        for index, (text, cells) in enumerate(fragments):
            is_heading = is_label(text)
            column = next((cell[:2] for cell in cells if cell[2] > heads.get(cell[:2], math.inf)), None)
            if not is_heading and (is_beside or column):
                place = self._whole_cell(text)
                if place:
                    yield index, *place
                if column:
                    names, others = columns.setdefault(column, ([], []))
                    if place:
                        names.append(index)
                    elif isinstance(column[0], DrawnTable) and _may_be_name(text):
                        others.append(index)
            is_beside = is_heading
        for names, others in columns.values():
            if len(names) > _NAMES_PER_OTHER * len(others):
                # They are names that were misread.
                yield from ((index, 0, len(fragments[index][0])) for index in others)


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
