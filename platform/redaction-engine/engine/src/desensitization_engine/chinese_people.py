"""Recognises Chinese names of people: where jieba's neural model sees one, and a dictionary no other word."""

import re

from .patterns import HAN, LONG_SURNAMES
from .tagger import Tagger

_SURNAMES = frozenset(
    "赵钱孙李周吴郑王冯陈褚卫蒋沈韩杨朱秦尤许何吕施张孔曹严华金魏陶姜戚谢邹喻柏窦章苏潘葛奚范彭郎鲁韦昌马苗凤方俞任袁柳"
    "鲍史唐费廉岑薛雷贺倪汤滕殷罗毕郝邬安常乐于时傅皮卞齐康伍余元卜顾孟平黄和穆萧尹姚邵湛汪祁毛禹狄米贝明臧计伏成戴谈宋"
    "茅庞熊纪舒屈项祝董梁杜阮蓝闵席季麻强贾路娄危江童颜郭梅盛林刁钟徐邱骆高夏蔡田樊胡凌霍虞万支柯昝管卢莫经房裘缪干解应"
    "宗丁宣邓郁单杭洪包诸左石崔吉龚程邢裴陆荣翁荀羊惠甄曲家封芮储靳焦巴弓牧车侯班秋仲伊宫宁仇栾甘厉戎祖武符刘景詹束龙叶"
    "幸司黎乔苍双闻党翟谭劳逄姬申扶冉桑桂牛寿通边燕冀尚农温庄晏柴瞿阎连习艾容向古易慎戈廖终居衡步都耿满弘匡文寇广欧沃利蔚"
    "越隆师巩聂晁勾敖融冷辛阚简饶曾沙丰关查后荆游竺权逯盖益桓公肖覃涂闫付代白邸佟仝岳帅阳段兰蒙谷麦赖丘佘卓谌谯敬仉邰邴邬郗郝郦鄢鄂阙隋雍亓仇佴候储全养况"
    "冼初别匡南印厍台员咸商堵塔墨壤夔奉奚官宓宦宰寇富尉展山嵇巢巫年庾库延强忻忽怀慕战扈教斛於旷晋普景智暨暴木束来东杭松楚樵欧母殳殴毋水求池汝汤汲沐泮法泰洛浦"
    "海涌淡清源滑满漆漕濮火爱牟狄玉环琴瑞璩甫生由甯畅留畅百皇盘盛相禄禹种空立竹笪答篁粟糜索红纳缑罗美羿肇胥能腾良色芦花苌苍苏苑苓英茆茹荀荆荤莘莱菅萨"
    "葛蒉蒋蒯蒲蓟蓬蔄蔚蔺薄藏虎蛮衣衷褟裔襄观訾谏豆贝贡贲赏赛赫车辜辰农迟迮送逄通速遇道邝那郄郇郈郎郏郑郜都酆酒金钊钦钭钮铁锁镜长门闳阴阿陀随"
    "集雒霜青革鞠韶颛风飞饮首香马驷骞骑高鱼鲍鲜鹿麴黎黑齐龙龚仡仰占卿单揭撒朴玄练鄞闾逢"
    "趙錢孫吳鄭馮陳褚衛蔣韓楊許呂張嚴華魏謝鄒竇蘇魯韋馬鳳倉葉龍萬劉羅畢鄔賀湯樂時齊黃蕭姚湛汪談龐項祝閔藍賈婁顏郭鍾駱盧繆應鄧單龔程陸榮麥賴鄺溫莊閻連習聞譚勞蘭關簡饒"
)
# In Japanese, most of what looks like a Chinese name is a word, but for those that begin like these.
_JAPANESE_SURNAMES = tuple(
    "佐藤 鈴木 高橋 田中 伊藤 渡辺 渡邊 渡邉 山本 中村 小林 加藤 吉田 山田 佐々木 山口 松本 井上 木村 斎藤 斉藤 齋藤 清水 山崎 森 池田 橋本 阿部 石川 "
    "山下 中島 石井 小川 前田 岡田 長谷川 藤田 後藤 近藤 村上 遠藤 青木 坂本 福田 太田 西村 藤井 岡本 藤原 金子 三浦 中野 中川 原田 松田 竹内 小野 "
    "田村 中山 和田 石田 森田 上田 内田 柴田 酒井 宮崎 横山 高木 安藤 宮本 大野 小島 工藤 谷口 今井 高田 増田 丸山 杉山 村田 大塚 新井 小山 平野 "
    "藤本 河野 上野 野口 武田 松井 千葉 菅原 岩崎 久保 木下 佐野 野村 松尾 菊地 菊池 杉本 市川 古川 大西 島田 水野 桜井 高野 渡部 吉川 山内 西田 "
    "飯田 西川 小松 北村 安田 五十嵐 川口 平田 関 中田 久保田 服部 東 岩田 土屋 川崎 福島 本田 辻 樋口 秋山 田口 永井 山中 中西 吉村 川上 石原 大橋 松岡 馬場 浜田 "
    "王 李 張 劉 陳 楊 趙 呉 徐 孫 郭".split()
)
_JAPANESE_TITLE = re.compile("様|さま|さん|氏|殿|くん|君|先生|[部課係社会]長")
_KANA = re.compile("[\u3041-\u3096\u30a1-\u30fa]")
# A Chinese text may hold a word or a sign of them.
_HAN_PER_KANA = 4
_TITLES = re.compile("先生|女士|小姐|太太|老师|医生|律师|教授|经理|总|主任")
_NEVER_IN_NAMES = re.compile("[的了是不在谁这那我你他]")
# Words that look like names and that jieba doesn't know, such as what is done every week.
_NO_PERSON = re.compile(
    "周(?:[一二三四五六日天会考测练更结薪报刊度期数纪休]|会议|计划|总结|年庆)|康养|文创|文旅|花呗|管培|连麦|单聊|余票|高配|水单|申通|金仓|金山|兰花|毛利|周转|班群|项授权"
    "|张数|元整|盖章|索引|蓝白|红黄蓝|白班|年假"
)
_HAN_NAME = re.compile(rf"[{HAN}]{{2,}}(?:[·•][{HAN}]+)*")
# A longer text is read in pieces, and one with many equal lines reads each of them once.
_SENTENCE = re.compile(r"[^\n。！？!?;]{1,200}(?:[。！？!?;]+|(?=\n)|\Z|(?<=[,、\s]))|[^\n。！？!?;]{1,200}")
# Between the parts of names from other languages.
_DOT = "[·•]"
_CELL = re.compile(rf"(?<![{HAN}·•])(?:[{HAN}]{{2,4}}|[{HAN}]{{1,8}}(?:{_DOT}[{HAN}]{{1,8}}){{1,3}})(?![{HAN}·•])")
_HAN = re.compile(f"[{HAN}]")
_CACHED_CHARACTERS = 4_000_000


def _has_dot(text):
    return "·" in text or "•" in text


def _is_simplified(text):
    """
    The dictionary lacks most words in traditional and Japanese characters, and many of these begin with a rare surname.
    Characters that only names have are neither.
    """
    japanese, chinese = ({*text.encode(encoding, "ignore").decode(encoding)} for encoding in ("shift_jis", "gb2312"))
    return japanese <= chinese


def is_japanese(character):
    """Whether Japanese has it, too."""
    return character.encode("shift_jis", "ignore") != b""


def _are_japanese(texts):
    kana = sum(len(_KANA.findall(text)) for text in texts)
    if not kana:
        return False
    han = [character for text in texts for character in _HAN.findall(text)]
    return kana * _HAN_PER_KANA >= len(han) or all(map(is_japanese, {*han}))


class ChinesePeople:
    """`tags` are the kinds of words in the dictionary, and `cut` divides a text into such words. `surnames` are rarer ones."""

    def __init__(self, folder, tags, cut, surnames=""):
        self._surnames = _SURNAMES | {*surnames}
        self._tagger = Tagger(folder)
        self._tags = tags
        self._cut = cut
        self._known, self._cached_characters = {}, 0

    def find_all(self, texts):
        """Gives the places of names by text."""
        found = [[match for match in _SENTENCE.finditer(text) if _HAN.search(match[0])] for text in texts]
        self._read({match[0] for matches in found for match in matches})
        people = [[(match.start() + start, match.start() + end) for match in matches for start, end in self._known[match[0]]] for matches in found]
        if not _are_japanese(texts):
            return people
        return [[place for place in places if self._is_in_japanese(text, *place)] for text, places in zip(texts, people)]

    @staticmethod
    def _is_in_japanese(text, start, end):
        name = text[start:end]
        return name.startswith(_JAPANESE_SURNAMES) or _JAPANESE_TITLE.match(text, end) is not None or not all(map(is_japanese, name))

    def _read(self, sentences):
        """Looks into all that are new at once, and again into what stands alone in them, as in lists."""
        if self._cached_characters > _CACHED_CHARACTERS:
            self._known, self._cached_characters = {}, 0
        new = [sentence for sentence in sentences if sentence not in self._known]
        cells = {cell[0] for sentence in new for cell in _CELL.finditer(sentence) if self._begins_like_name(cell[0]) or _has_dot(cell[0])}
        texts = [*new, *cells.difference(new)]
        read = {
            text: [place for span in spans if (place := self._name_in(text, *span))]
            for text, spans in zip(texts, self._tagger.find_people(texts))
        }
        for cell in cells:
            is_whole = read[cell] and (read[cell][0][0] == 0 if _has_dot(cell) else self.is_certain(cell) and not _TITLES.search(cell))
            if is_whole:
                # Of some rare names, the model sees only a part.
                read[cell] = [(0, len(cell))]
        for sentence in new:
            alone = [cell.span() for cell in _CELL.finditer(sentence) if read.get(cell[0]) == [(0, len(cell[0]))]]
            self._known[sentence] = read[sentence] + alone
            self._cached_characters += len(sentence)

    def _name_in(self, text, start, end):
        """Where in what the model takes for a name one stands."""
        match = _HAN_NAME.search(text, start, end)
        if match:
            start, end = match.span()
            if _has_dot(match[0]):
                # Its parts may be words.
                return start, end
            if not self._is_no_other_word(match[0]) or _NO_PERSON.fullmatch(match[0]):
                return None
            if len(match[0]) > 3 and match[0][:2] not in LONG_SURNAMES and self._has_words(match[0]):
                return None
        elif end - start == 1 and (title := _TITLES.match(text, end)):
            end = title.end()
        else:
            return None
        return (start, end) if self._begins_like_name(text[start:end]) else None

    def is_surname(self, text):
        return text in self._surnames or text in LONG_SURNAMES

    def _begins_like_name(self, text):
        return text[0] in _SURNAMES or text[:2] in LONG_SURNAMES or (text[0] in self._surnames and _is_simplified(text))

    def is_name(self, word):
        """Of a word that stands where a name belongs."""
        if word[:2] in LONG_SURNAMES or (len(word) < 4 and word[0] in _SURNAMES):
            return True
        # Many words begin with rare surnames.
        if len(word) < 4 and word[0] in self._surnames and next(iter(self._cut(word, HMM=False))) == word[0]:
            return True
        if self._is_no_other_word(word) and not self._has_words(word):
            return True
        # Longer names come from other languages, and their parts may be words.
        return len(word) > 3 and self._tagger.find_people([word])[0] == [(0, len(word))]

    def is_certain(self, word):
        is_long = word[:2] in LONG_SURNAMES
        if not (is_long or (len(word) < 4 and self._begins_like_name(word))):
            return False
        # Some long surnames are words, too.
        return self._is_no_other_word(word) and not self._has_words(word[2:] if is_long else word)

    def _is_no_other_word(self, word):
        return self._tags.get(word, "nr").startswith("nr")

    def _has_words(self, text):
        """Whether a text is longer than most names since it isn't one."""
        if _NEVER_IN_NAMES.search(text):
            return True
        return any(len(word) > 1 and not self._is_no_other_word(word) for word in self._cut(text, HMM=False))
