/**
 * Maps a label in one of several languages to one of three depths, and picks the first depth named
 * in a free list of wishes.
 */
export type TodayBriefDepth = "brief" | "standard" | "deep";

/**
 * Entries must be in lower case, since the label is lowered before the comparison.
 */
const LABELS: Readonly<Record<TodayBriefDepth, readonly string[]>> = {
  brief: ["简短提醒", "简短简报", "精简简报", "简洁表达", "brief", "concise", "簡潔", "간결"],
  standard: [
    "标准分析",
    "内容丰富",
    "信息丰富",
    "信息充足",
    "丰富简报",
    "standard",
    "充実した情報",
    "풍부한 정보",
  ],
  deep: ["深入分析", "详细分析", "详细简报", "deep", "detailed", "詳細分析", "상세 분석"],
};

export const parseTodayBriefDepth = (label: string): TodayBriefDepth | undefined =>
  (["brief", "standard", "deep"] as const).find((depth) => LABELS[depth].includes(label.toLowerCase()));

/** The depth that a member's wishes name, among others. */
export const wishedTodayBriefDepth = (wishes = ""): TodayBriefDepth | undefined =>
  wishes
    .split(/[\n,，、;；.。]/)
    .map((wish) => parseTodayBriefDepth(wish.trim()))
    .find((depth) => depth !== undefined);
