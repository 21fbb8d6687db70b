/*
 * Holds the fixed table of general news topics, each with a pattern that recognises it in a
 * member's texts and a search phrase for each locale. The name ties the two halves together:
 * rankTodayNewsTopics counts matches of the patterns and passes on names, and newsTopicQuery turns
 * a name into the phrase for a locale. A word that is no name in the table comes back unchanged,
 * so free words can take the same path.
 */
import type { Locale } from "@corvane/localization/locales.ts";

export interface TodayNewsTopic {
  /**
   * Must be unique, since newsTopicQuery takes the first exact match. GENERAL_TOPICS in
   * newsSelection.ts repeats three of these names; after a rename here, the old name would be
   * searched for as a plain word.
   */
  readonly name: string;
  /** Global: its matches in what is known of the member are counted. */
  readonly pattern: RegExp;
  /** What to search for, in the member's language. */
  readonly query: Readonly<Record<Locale, string>>;
}

/**
 * The phrases go by position: Chinese, English, Japanese, Korean. The type checks that there are
 * four strings, not their order, so a swapped pair compiles and searches in the wrong language.
 * The pattern needs its g flag, because only then does match list each occurrence: "AI and LLMs"
 * counts as 2 for the first topic.
 */
const topic = (
  name: string,
  pattern: RegExp,
  [zh, en, ja, ko]: readonly [string, string, string, string],
): TodayNewsTopic => ({
  name,
  pattern,
  query: { "zh-CN": zh, "en-US": en, "ja-JP": ja, "ko-KR": ko },
});

/** The general topics that news are searched by, where they fit the member. */
export const TODAY_NEWS_TOPICS: readonly TodayNewsTopic[] = [
  topic(
    "artificial-intelligence",
    /人工智能|大模型|智能体|机器学习|\bAI\b|\bLLMs?\b|machine learning|人工知能|機械学習|인공지능|머신러닝/gi,
    ["人工智能", "artificial intelligence", "人工知能", "인공지능"],
  ),
  topic(
    "software",
    /软件|编程|代码|开源|前端|后端|程序员|software|programming|developer|open source|typescript|python|ソフトウェア|プログラミング|開発者|소프트웨어|프로그래밍|개발자/gi,
    ["软件开发", "software development", "ソフトウェア開発", "소프트웨어 개발"],
  ),
  topic(
    "security",
    /网络安全|漏洞|数据泄露|隐私|cyber ?security|vulnerabilit|data breach|privacy|セキュリティ|脆弱性|보안|취약점/gi,
    ["网络安全", "cybersecurity", "サイバーセキュリティ", "사이버 보안"],
  ),
  topic(
    "business",
    /企业|创业|融资|并购|管理|运营|供应链|startup|acquisition|management|supply chain|business|企業|経営|起業|기업|경영|창업/gi,
    ["企业", "business", "企業", "기업"],
  ),
  topic(
    "finance",
    /金融|股市|基金|投资|银行|汇率|财务|预算|finance|stock market|invest|banking|budget|株式|投資|予算|금융|주식|투자|예산/gi,
    ["财经", "finance", "金融", "금융"],
  ),
  topic(
    "policy",
    /政策|法规|监管|合规|税务|regulation|compliance|legislation|\btax(?:es)?\b|規制|法律|정책|규제|법률/gi,
    ["政策法规", "regulation", "規制", "정책"],
  ),
  topic(
    "manufacturing",
    /制造|工厂|工业|机器人|半导体|芯片|manufactur|factory|robot|semiconductor|\bchips?\b|製造|工場|半導体|제조|공장|반도체/gi,
    ["制造业", "manufacturing", "製造業", "제조업"],
  ),
  topic(
    "energy",
    /能源|电力|光伏|储能|碳中和|新能源|energy|solar|battery|electricity|エネルギー|電力|에너지|전력/gi,
    ["能源", "energy", "エネルギー", "에너지"],
  ),
  topic("health", /健康|医疗|医院|药品|疫苗|health|medic|hospital|医療|病院|건강|의료|병원/gi, [
    "健康医疗",
    "health",
    "健康医療",
    "건강",
  ]),
  topic("education", /教育|学校|培训|课程|大学|education|school|training|university|授業|교육|학교|대학/gi, [
    "教育",
    "education",
    "教育",
    "교육",
  ]),
  topic("science", /科学|航天|物理|生物|研究|science|space|physics|biology|research|宇宙|과학|우주|연구/gi, [
    "科学",
    "science",
    "科学",
    "과학",
  ]),
  topic("design", /设计|创意|摄影|插画|design|creative|photography|デザイン|写真|디자인|사진/gi, [
    "设计",
    "design",
    "デザイン",
    "디자인",
  ]),
  topic(
    "culture",
    /文化|电影|音乐|阅读|图书|博物馆|culture|film|music|reading|museum|映画|音楽|문화|영화|음악/gi,
    ["文化", "culture", "文化", "문화"],
  ),
  topic(
    "sports",
    /体育|足球|篮球|跑步|比赛|sports?\b|football|basketball|running|スポーツ|サッカー|스포츠|축구/gi,
    ["体育", "sports", "スポーツ", "스포츠"],
  ),
  topic("travel", /旅行|旅游|航班|酒店|高铁|travel|flight|hotel|tourism|旅行|観光|여행|관광/gi, [
    "旅行",
    "travel",
    "旅行",
    "여행",
  ]),
  topic("weather", /天气|气象|台风|暴雨|weather|forecast|typhoon|天気|台風|날씨|태풍/gi, [
    "天气",
    "weather",
    "天気",
    "날씨",
  ]),
];

/** Topics as the news services are asked for them; other words stay as the member wrote them. */
export const newsTopicQuery = (name: string, locale: Locale): string =>
  TODAY_NEWS_TOPICS.find((each) => each.name === name)?.query[locale] ?? name;
