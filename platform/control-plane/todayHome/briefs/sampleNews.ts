/*
 * Builds a made-up list of news from fixed texts, in the same shape as real items. The locale
 * picks the texts; what the member avoids is dropped, and the rest is put in the order of the
 * member's topics. Ids, addresses and times are then derived from the given time, so the result
 * depends on nothing but the arguments.
 */
import type { TodayNewsItem } from "@corvane/client-sdk/todayHome/brief/materials.ts";
import type { TodayNewsSearchContext } from "@corvane/client-sdk/todayHome/brief/news.ts";
import type { Locale } from "@corvane/localization/locales.ts";

/**
 * The topic is an identifier that is compared with the member's topics and becomes part of the id
 * and the address, so it stays the same in each language and isn't translated.
 */
type Sample = readonly [topic: string, title: string, summary: string];

/**
 * The record type asks for an entry for each locale, so adding a locale fails to compile until it
 * has a name here and texts below.
 */
const PUBLISHERS: Readonly<Record<Locale, string>> = {
  "zh-CN": "示例新闻（虚构）",
  "en-US": "Sample news (made up)",
  "ja-JP": "サンプルニュース（架空）",
  "ko-KR": "샘플 뉴스(가상)",
};

/**
 * Each title starts with a word for "sample" and each summary calls its subject made up, so the
 * text gives itself away even where the publisher isn't shown; new entries should keep to that. A
 * topic may appear once per locale, because the id is built from the day and the topic. The
 * Japanese and Korean lists have no health entry. The order here decides between topics that the
 * member hasn't chosen.
 */
const SAMPLES: Readonly<Record<Locale, readonly Sample[]>> = {
  "zh-CN": [
    [
      "artificial-intelligence",
      "示例：云栖镇用智能体核对采购单，平均用时降到四分钟",
      "虚构的云栖镇服务中心公布了三个月的试点结果：智能体先核对采购单与合同，再由工作人员确认。平均用时从二十六分钟降到四分钟，退回的单据减少三成。中心说，金额超过五万元的单据仍由两人复核。",
    ],
    [
      "policy",
      "示例：电子发票归档新规下月试行，原始文件须保留十年",
      "虚构的省级试行办法规定，企业应以原始格式保存电子发票，并能按月导出清单。办法下月一日起在四个市试行。已使用打印件归档的企业有六个月时间补齐文件。",
    ],
    [
      "manufacturing",
      "示例：新港工厂改用夜间排产，能耗降低一成",
      "虚构的新港工厂把热处理工序移到夜间，并按电价自动排产。首季能耗下降百分之十一，交付时间没有变化。工厂计划在秋天把做法推广到另外两条生产线。",
    ],
    [
      "health",
      "示例：研究称每小时起身三分钟可缓解久坐疲劳",
      "一项虚构的研究跟踪了四百名办公人员八周。每小时起身活动三分钟的一组，下午的疲劳评分低了两成。研究者提醒，样本只来自一座城市。",
    ],
    [
      "culture",
      "示例：河岸图书馆周末延长开放到晚上十点",
      "虚构的河岸图书馆从本周六起延长开放时间，并增设六十个安静座位。读者可以提前一天在线预约，未到的座位十五分钟后释放。",
    ],
  ],
  "en-US": [
    [
      "artificial-intelligence",
      "Sample: Town office has agents check purchase orders, cutting the wait to four minutes",
      "The made-up town of Millbrook has published three months of trial results. Agents compare purchase orders with contracts before a clerk confirms them. The average time fell from 26 minutes to four, and 30 percent fewer orders were returned.",
    ],
    [
      "policy",
      "Sample: New rules for archiving electronic invoices start next month",
      "Under a made-up regulation, companies must keep electronic invoices in their original format for ten years. It applies in four cities from the first of next month. Companies that archived printouts have six months to add the files.",
    ],
    [
      "manufacturing",
      "Sample: Harbour plant moves heat treatment to the night and saves a tenth of its energy",
      "The made-up Harbour plant now schedules heat treatment by the price of electricity. Energy use fell by 11 percent in the first quarter, while delivery times stayed the same. Two more lines follow in autumn.",
    ],
    [
      "health",
      "Sample: Three minutes on your feet each hour ease afternoon fatigue, study says",
      "A made-up study followed 400 office workers for eight weeks. Those who got up for three minutes each hour rated their fatigue 20 percent lower. The authors note that all of them lived in one city.",
    ],
    [
      "culture",
      "Sample: Riverside library stays open until ten at weekends",
      "From this Saturday, the made-up Riverside library closes at ten in the evening and adds 60 quiet seats. They can be booked a day ahead and are released after 15 minutes.",
    ],
  ],
  "ja-JP": [
    [
      "artificial-intelligence",
      "サンプル：町役場が発注書の照合をエージェントに任せ、待ち時間を4分に短縮",
      "架空の緑川町が3か月の試行結果を公表した。エージェントが発注書と契約を照合し、職員が確認する。平均時間は26分から4分に減り、差し戻しは3割減った。",
    ],
    [
      "policy",
      "サンプル：電子請求書の保存に関する新規則、来月から試行",
      "架空の規則により、企業は電子請求書を元の形式で10年間保存する必要がある。来月1日から4都市で試行される。印刷物で保存していた企業には6か月の猶予がある。",
    ],
    [
      "manufacturing",
      "サンプル：港工場、熱処理を夜間に移しエネルギーを1割削減",
      "架空の港工場は電気料金に合わせて熱処理の時間を決めている。第1四半期の消費量は11％減り、納期は変わらなかった。秋には別の2ラインにも広げる。",
    ],
    [
      "culture",
      "サンプル：河岸図書館、週末は夜10時まで開館",
      "架空の河岸図書館は今週土曜日から開館時間を延長し、静かな席を60席増やす。前日から予約でき、15分来ない場合は開放される。",
    ],
  ],
  "ko-KR": [
    [
      "artificial-intelligence",
      "샘플: 읍사무소, 에이전트가 발주서를 확인해 대기 시간을 4분으로 단축",
      "가상의 푸른읍이 3개월 시범 결과를 발표했다. 에이전트가 발주서와 계약을 비교하고 직원이 확인한다. 평균 시간은 26분에서 4분으로 줄었고 반려는 30% 감소했다.",
    ],
    [
      "policy",
      "샘플: 전자 청구서 보관 새 규정, 다음 달부터 시범 시행",
      "가상의 규정에 따르면 기업은 전자 청구서를 원본 형식으로 10년간 보관해야 한다. 다음 달 1일부터 네 개 도시에서 시행된다. 인쇄본을 보관한 기업에는 6개월의 유예가 있다.",
    ],
    [
      "manufacturing",
      "샘플: 항구 공장, 열처리를 야간으로 옮겨 에너지 10% 절감",
      "가상의 항구 공장은 전기 요금에 맞춰 열처리 시간을 정한다. 첫 분기 사용량이 11% 줄었고 납기는 그대로였다. 가을에는 두 라인에 더 적용한다.",
    ],
    [
      "culture",
      "샘플: 강변 도서관, 주말 밤 10시까지 개방",
      "가상의 강변 도서관은 이번 토요일부터 개방 시간을 늘리고 조용한 좌석 60개를 추가한다. 하루 전부터 예약할 수 있고 15분 뒤에는 해제된다.",
    ],
  ],
};

/**
 * The distance between two neighbouring items in time: with five of them, the oldest is five hours
 * old.
 */
const HOUR_MS = 60 * 60_000;

/** News of the day for a machine without a news service; each says that it is made up. */
export function sampleNews(
  { locale, topics, avoidTopics, materialKind }: TodayNewsSearchContext,
  now: number,
): TodayNewsItem[] {
  // The day in UTC, not in the member's time zone. Ids and addresses stay the same until midnight
  // UTC, while the times of publication move with each call.
  const day = new Date(now).toISOString().slice(0, 10);
  // An avoided topic matches either the identifier as a whole or a part of the title in the same
  // letter case; the summary isn't searched. Avoiding "culture" drops the library, and so does
  // avoiding "library" in English.
  const isWanted = ([topic, title]: Sample) =>
    !avoidTopics.some((avoided) => avoided === topic || title.includes(avoided));
  // Topics that the member hasn't chosen share the last rank. With "health" and "policy" chosen,
  // health gets 0, policy 1 and the others 2.
  const rank = ([topic]: Sample) => (topics.includes(topic) ? topics.indexOf(topic) : topics.length);
  // filter returns a new array, so sort doesn't reorder the shared texts. Equal ranks keep their
  // listed order because sort is stable. The index is taken after sorting: the first item is one
  // hour old, the second two, so the best match is also the newest.
  return SAMPLES[locale]
    .filter(isWanted)
    .sort((one, other) => rank(one) - rank(other))
    .map(([topic, title, summary], index) => ({
      id: `sample-${day}-${topic}`,
      // A name that nobody can own.
      url: `https://news.example/${day}/${topic}`,
      title,
      summary,
      publisher: PUBLISHERS[locale],
      publishedAt: new Date(now - (index + 1) * HOUR_MS).toISOString(),
      topics: [topic],
      materialKind,
    }));
}
