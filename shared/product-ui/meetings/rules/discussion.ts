import type { MeetingMinutes, MeetingTopic } from "@corvane/client-sdk/meetings/records.ts";

/** "Budget: we keep it" is written as a label and its sentence; "Bus at 10:30" and an address aren't. */
const LABELLED = /^([^:：\r\n]{1,40})[:：](?!(?<=\d.)\d|\/\/)\s*(\S[\s\S]*)$/;

export interface DiscussionGroup {
  readonly title: string;
  readonly items: readonly MeetingTopic[];
}

function withHeading(topic: MeetingTopic): MeetingTopic {
  const [, heading, text] = (topic.groupTitle === undefined && LABELLED.exec(topic.text)) || [];
  return heading !== undefined && text !== undefined ? { ...topic, heading, text } : topic;
}

/** In the order in which their groups first appear. */
export function groupDiscussionTopics({
  title,
  topics,
}: MeetingMinutes["discussion"]): readonly DiscussionGroup[] {
  const groups = Map.groupBy(topics, ({ groupTitle, heading }) => groupTitle ?? heading ?? title.text);
  return [...groups].map(([groupTitle, items]) => ({ title: groupTitle, items: items.map(withHeading) }));
}
