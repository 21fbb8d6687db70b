"""Recognises names of people, places and organisations."""

import marshal
import os
import re

from .errors import EngineError
from .labels import LabelledNames
from .latin import LatinNames
from .rules import any_of

_HAN = re.compile(r"[\u3400-\u9fff]")
_LINE = re.compile(r"[^\n]+")

_SURNAMES = frozenset(
    "赵钱孙李周吴郑王冯陈褚卫蒋沈韩杨朱秦尤许何吕施张孔曹严华金魏陶姜戚谢邹喻柏窦章苏潘葛奚范彭郎鲁韦昌马苗凤方俞任袁柳"
    "鲍史唐费廉岑薛雷贺倪汤滕殷罗毕郝邬安常乐于时傅皮卞齐康伍余元卜顾孟平黄和穆萧尹姚邵湛汪祁毛禹狄米贝明臧计伏成戴谈宋"
    "茅庞熊纪舒屈项祝董梁杜阮蓝闵席季麻强贾路娄危江童颜郭梅盛林刁钟徐邱骆高夏蔡田樊胡凌霍虞万支柯昝管卢莫经房裘缪干解应"
    "宗丁宣邓郁单杭洪包诸左石崔吉龚程邢裴陆荣翁荀羊惠甄曲家封芮储靳焦巴弓牧车侯班秋仲伊宫宁仇栾甘厉戎祖武符刘景詹束龙叶"
    "幸司黎乔苍双闻党翟谭劳逄姬申扶冉桑桂牛寿通边燕冀尚农温庄晏柴瞿阎连习艾容向古易慎戈廖终居衡步都耿满弘匡文寇广欧沃利蔚"
    "越隆师巩聂晁勾敖融冷辛阚简饶曾沙丰关查后荆游竺权逯盖益桓公肖覃涂闫付代白邸佟仝岳帅阳段兰蒙谷麦赖丘佘卓谌谯敬仉邰邴邬郗郝郦鄢鄂阙隋雍亓仇佴候储全养况"
    "冼初别匡南印厍台员咸商堵塔墨壤夔奉奚官宓宦宰寇富尉展山嵇巢巫年庾库延强忻忽怀慕战扈教斛於旷晋普景智暨暴木束来东杭松楚樵欧母殳殴毋水求池汝汤汲沐泮法泰洛浦"
    "海涌淡清源滑满漆漕漫濮火爱牟狄玉环琴瑞璩甫生由甯畅留畅疏百皇盘盛相禄禹种空立竹笪答篁粟糜索红纳线缑罗美羿肇胥能腾良色芦花苌苍苏苑苓英茆茹荀荆荤莘莱菅萨"
    "葛蒉蒋蒯蒲蓟蓬蔄蔚蔺薄藏虎蛮衣衷补褟裔襄观訾说诺谏谬豆贝贡贲赏赛赫跃车辜辰农迟迮送逄通速造遇道邝那郇郈郎郏郑郜都酆酒采重野金钊钦钭钮铁锁镜长门闳阴阿陀随"
    "集雒霜青静革鞠韶颛风飞饮首香马驷骞骑高鱼鲍鲜鹿麴黎黑齐龙龚仡仰占卿单揭撒朴玄练鄞闾逢"
    "趙錢孫吳鄭馮陳褚衛蔣韓楊許呂張嚴華魏謝鄒竇蘇魯韋馬鳳倉葉龍萬劉羅畢鄔賀湯樂時齊黃蕭姚湛汪談龐項祝閔藍賈婁顏郭鍾駱盧繆應鄧單龔程陸榮麥賴鄺溫莊閻連習聞譚勞蘭關簡饒"
)
_LONG_SURNAMES = frozenset(
    "欧阳 上官 司马 诸葛 夏侯 东方 皇甫 尉迟 公孙 慕容 令狐 司徒 司空 端木 南宫 独孤 轩辕 宇文 长孙 闻人 申屠 钟离".split()
)
_TITLES = re.compile("先生|女士|小姐|太太|老师|医生|律师|教授|经理|总|主任")
_HAN_NAME = re.compile(r"[\u3400-\u9fff]{2,}(?:[·•][\u3400-\u9fff]+)*")

_STRONG_ENDINGS = ("有限公司", "有限责任公司", "股份公司", "合伙企业", "事务所", "研究院", "研究所")
_ENDINGS = (*_STRONG_ENDINGS, *"公司 集团 银行 大学 学院 医院 中学 小学 委员会 基金会 协会 出版社 法院 检察院".split())
_NAME_TAGS = ("n", "j", "b", "eng", "a", "l", "i", "vn", "m", "g")
# They stand before a name and never in it.
_NO_NAME = frozenset(
    "在 是 到 去 于 从 向 为 由 与 和 跟 及 或 被 把 让 对 有 来自 来到 加入 就职 任职 供职 担任 位于 前往 访问 联系 通知 委托 选择 "
    "成立 收购 投资 合作 乙方 甲方 客户 供应商 名称 公司 单位 这家 一家 该 本 贵 我 你 他 她 我们 他们 其 某 各 每 的 了 工作 "
    "先生 女士 同事 员工 地址 开户行".split()
)

_H = r"[\u4e00-\u9fff]"
_ADDRESS_PARTS = re.compile(
    rf"{_H}{{1,7}}?(?:自治区|特别行政区|自治州|自治县|开发区|街道|新区|地区|省|市|区|县|旗|镇|乡)"
    rf"|{_H}{{1,8}}?(?:大道|大街|胡同|小区|花园|公寓|大厦|广场|大楼|中心|园区|科技园|路|街|道|巷|弄|村|屯|里|苑)"
    r"|[0-9A-Za-z一二三四五六七八九十百-]{1,8}(?:号院|号楼|号|弄|栋|幢|座|单元|楼|层|室|房)"
)


def _address_end(text, start):
    """Where an address that begins with a place ends; a place alone is none."""
    position, parts = start, 0
    while match := _ADDRESS_PARTS.match(text, position):
        position, parts = match.end(), parts + 1
    return position if parts >= 2 else None


_ADDRESS = rf"(?:{_ADDRESS_PARTS.pattern}){{2}}"
_MODEL = "words.marshal"
# A longer text is read in pieces, and one with many equal lines reads each of them once.
_SENTENCE = re.compile(r"[^\n。！？!?;；]{1,200}[。！？!?;；]*")
_CELL = re.compile(r"(?<![\u3400-\u9fff])[\u3400-\u9fff]{2,4}(?![\u3400-\u9fff])")
_CACHED_CHARACTERS = 4_000_000


def _load_jieba():
    try:
        import jieba
        import jieba.posseg
    except ImportError:
        raise EngineError("MODEL_MISSING") from None
    jieba.setLogLevel(60)
    return jieba


def write_model(folder, tagger):
    """Saves the words and the neural model in the form in which they are used, so that a start reads them in a moment."""
    from .tagger import write_tagger

    jieba = _load_jieba()
    frequencies, total = jieba.dt.gen_pfdict(jieba.dt.get_dict_file())
    tags = jieba.posseg.POSTokenizer(jieba.dt).word_tag_tab
    with open(os.path.join(folder, _MODEL), "wb") as file:
        marshal.dump((frequencies, total, tags), file)
    write_tagger(tagger, folder)


class NameRecognizer:
    def __init__(self, folder):
        jieba = _load_jieba()
        tokenizer = jieba.Tokenizer()
        try:
            from .tagger import Tagger

            with open(os.path.join(folder, _MODEL), "rb") as file:
                tokenizer.FREQ, tokenizer.total, tags = marshal.load(file)
            self._tagger = Tagger(folder)
        except (ImportError, OSError, TypeError, ValueError, EOFError):
            raise EngineError("MODEL_MISSING") from None
        tokenizer.initialized = True
        # It would read the tags from the dictionary again.
        tagger = jieba.posseg.POSTokenizer.__new__(jieba.posseg.POSTokenizer)
        tagger.tokenizer, tagger.word_tag_tab = tokenizer, tags
        self._words = tagger
        known = [word for word, tag in tags.items() if tag == "nt" and len(word) > 3]
        # Cutting a text into words is slow, and few lines hold an address or an organisation.
        self._needs_words = re.compile(f"{any_of([*known, *_ENDINGS])}|{_ADDRESS}")
        latin = LatinNames(folder)
        self._latin = latin
        self._labels = LabelledNames(self._is_chinese_name, latin.is_name)
        self._people, self._cached_characters = {}, 0

    def _is_chinese_name(self, word):
        """Of a word that stands where a name belongs."""
        return self._begins_like_name(word) or self._is_no_other_word(word)

    def _is_no_other_word(self, word):
        return self._words.word_tag_tab.get(word, "nr").startswith("nr")

    def find_all(self, fragments):
        """Gives lists of (start, end, type) for pairs of a text and its cells in tables."""
        sentences = [[match for match in _SENTENCE.finditer(text) if _HAN.search(match[0])] for text, _ in fragments]
        self._read_people(sentences)
        found = []
        for (text, _), matches in zip(fragments, sentences):
            names = [(match.start() + start, match.start() + end, "person") for match in matches for start, end in self._people[match[0]]]
            names += [(*place, "person") for place in self._latin.find(text)]
            names += [(*place, "person") for place in self._labels.find(text)]
            for line in _LINE.finditer(text) if matches else ():
                if self._needs_words.search(line[0]):
                    names += self._find_in_line(line[0], line.start())
            found.append(names)
        for index, start, end in self._labels.find_among(fragments):
            found[index].append((start, end, "person"))
        return found

    def _read_people(self, matches):
        """Looks into all sentences that are new at once, and again into what stands alone in them, as in lists."""
        if self._cached_characters > _CACHED_CHARACTERS:
            self._people, self._cached_characters = {}, 0
        new = [sentence for sentence in {match[0] for each in matches for match in each} if sentence not in self._people]
        cells = {cell[0] for sentence in new for cell in _CELL.finditer(sentence) if self._begins_like_name(cell[0])}
        texts = [*new, *cells.difference(new)]
        read = {text: [place for span in spans if (place := self._person(text, *span))] for text, spans in zip(texts, self._tagger.find_people(texts))}
        for sentence in new:
            self._people[sentence] = read[sentence] + [
                cell.span() for cell in _CELL.finditer(sentence) if read.get(cell[0]) == [(0, len(cell[0]))]
            ]
            self._cached_characters += len(sentence)

    def _person(self, text, start, end):
        """Where in what the model takes for a name one stands."""
        match = _HAN_NAME.search(text, start, end)
        if match:
            start, end = match.span()
            # Now and then, the model takes an ordinary word for a name.
            if not self._is_no_other_word(match[0]):
                return None
        elif end - start == 1 and (title := _TITLES.match(text, end)):
            end = title.end()
        else:
            return None
        return (start, end) if self._begins_like_name(text[start:end]) or "·" in text[start:end] else None

    @staticmethod
    def _begins_like_name(text):
        return text[0] in _SURNAMES or text[:2] in _LONG_SURNAMES

    def _find_in_line(self, line, offset):
        words, starts, tags, position = [], [], [], 0
        for pair in self._words.cut(line):
            words.append(pair.word)
            starts.append(position)
            tags.append(pair.flag)
            position += len(pair.word)
        starts.append(position)
        for index, tag in enumerate(tags):
            word = words[index]
            if tag == "ns" and len(word) > 1:
                end = _address_end(line, starts[index])
                if end:
                    yield offset + starts[index], offset + end, "address"
            if tag == "nt" and len(word) > 3:
                yield offset + starts[index], offset + starts[index + 1], "organization"
            elif word.endswith(_ENDINGS):
                begin = self._organization_start(words, tags, index)
                if begin is not None:
                    yield offset + starts[begin], offset + starts[index + 1], "organization"

    @staticmethod
    def _organization_start(words, tags, index):
        """The first word of the name that ends here, or none for "a company" without one."""
        word = words[index]
        is_strong = word.endswith(_STRONG_ENDINGS)
        begin, is_named = index, is_strong
        while begin > 0 and index - begin < 8:
            before, tag = words[begin - 1], tags[begin - 1]
            is_part = tag.startswith(_NAME_TAGS) or (is_strong and (tag[0] in "vx" and before not in "，。；：、,;:!?！？ \t"))
            if before in _NO_NAME or not is_part:
                break
            begin -= 1
            is_named = is_named or tag in ("ns", "nz", "nr", "nrt", "nt", "eng")
        while begin < index and words[begin] in "（()）《》“”\"'":
            begin += 1
        length = sum(map(len, words[begin:index]))
        return begin if is_named and (length >= 2 or len(word) >= 6) else None
