/*
 * Fills a workspace with colleagues, an agent, a work item and the rooms in which they talk.
 * People and rooms come first, because messages refer to them by id. `talk` then stores the lines
 * of a room in order and moves each into the past, measured from the clock of the control plane.
 * In the budget room the read mark is set between two calls of `talk`, so the second batch comes
 * after it. Three of the rooms are returned for the stops that open them.
 */
import type { ListedRoom, ParticipantTarget } from "@corvane/client-sdk/groupChats/records.ts";
import { mentionToken } from "@corvane/client-sdk/messages/mentionTokens.ts";
import { storeFile } from "../../../platform/control-plane/files/fileStore.ts";
import { storeMessage } from "../../../platform/control-plane/groupChats/messages.ts";
import { createAccount, findAccountByEmail } from "../../../platform/control-plane/login/accounts.ts";
import { joinWorkspace } from "../../../platform/control-plane/workspaces/membership.ts";
import type { SignedInApplication } from "../../support/signedInApplication.ts";
import { openWorkItems } from "../../support/workItems.ts";

/**
 * In milliseconds, as the times in the tables are calculated from `plane.now()`.
 */
const MINUTE = 60_000;

/** A blue picture of 2 by 1 pixels, which is drawn larger. */
const PICTURE = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAIAAAABCAYAAAD0In+KAAAAEklEQVR4nGNk+M/wn4GBgYEBAA0DAgBgZ+1NAAAAAElFTkSuQmCC",
  "base64",
);

interface Said {
  readonly by: string;
  readonly text: string;
  /**
   * Counted back from the moment of storing. Lines are listed from the oldest to the newest, since
   * the last one stored also dates the room.
   */
  readonly minutesAgo: number;
  /**
   * Names alone: `upload` makes up the content from the ending.
   */
  readonly files?: readonly string[];
  /**
   * The position of an earlier line in the same list, not the id of a message. `talk` turns it
   * into an id.
   */
  readonly replyTo?: number;
}

/** Colleagues who talk in groups and one to one, and what is unread of it. */
export async function seedChats(app: SignedInApplication) {
  const { plane, actorId, workspace } = app;
  const { callerOf, create, createAgent } = openWorkItems(app);
  // An account outlives a workspace, so a second seeding in the same application finds the address
  // taken and uses the account again. The membership is new for each workspace, and the name is
  // written after joining because it is kept there.
  const colleague = (email: string, name: string) => {
    const { id } = findAccountByEmail(plane, email) ?? createAccount(plane, email);
    joinWorkspace(plane, workspace.id, id, "MEMBER");
    plane.sql.run`UPDATE memberships SET display_name = ${name} WHERE actor_id = ${id}`;
    return { id, name, type: "MEMBER" } as const;
  };
  const [chen, maya, wang, li] = [
    colleague("chen.jing@example.com", "陈静"),
    colleague("maya.okafor@example.com", "Maya Okafor"),
    colleague("wang.min@example.com", "王敏"),
    colleague("li.lei@example.com", "李雷"),
  ];
  const agent = await createAgent("对账助手");
  const item = create({
    title: "起草春季发布会邀请函",
    status: "TODO",
    priority: "MEDIUM",
    dueDate: "2027-02-14",
  });

  // A name that ends in `.png` gets the small picture. Other files get 248,000 bytes in which the
  // file name repeats, so they have a believable size but cannot be opened as what their ending
  // says.
  const upload = async (ownerId: string, fileName: string) => {
    const caller = callerOf(ownerId);
    const isPicture = fileName.endsWith(".png");
    const content = isPicture ? PICTURE : Buffer.alloc(248_000, fileName);
    const file = { fileName, mediaType: isPicture ? "image/png" : "application/octet-stream", content };
    return (await storeFile(plane, caller, { type: "ACTOR", id: ownerId }, file)).id;
  };
  // Returns the ids of the messages in the order of the lines.
  async function talk(roomId: string, lines: readonly Said[]) {
    const ids: string[] = [];
    // One line after the other, as a reply needs the id of a line that is already stored.
    for (const [index, { by, text, minutesAgo, files = [], replyTo }] of lines.entries()) {
      const fileIds = await Promise.all(files.map((name) => upload(by, name)));
      // The client id joins sender, position and minutes. The position starts at 0 again with each
      // call, so the other two parts keep a second batch in the same room apart from the first.
      const { message } = storeMessage(plane, callerOf(by), roomId, {
        clientMessageId: `${by}:${index}:${minutesAgo}`,
        content: text,
        fileIds,
        orchestrationInputs: {},
        ...(replyTo !== undefined && { replyTo: ids[replyTo] }),
      });
      ids.push(message.id);
      // For a line of 44 minutes ago this takes off 2,640,000 ms. The room gets the same time, so
      // after the last line it shows when somebody last spoke.
      const createdAt = plane.now() - minutesAgo * MINUTE;
      plane.sql.run`UPDATE chat_messages SET created_at = ${createdAt} WHERE id = ${message.id}`;
      plane.sql.run`UPDATE chat_rooms SET updated_at = ${createdAt} WHERE id = ${roomId}`;
    }
    return ids;
  }
  // Participants are cut down to id and type, because the colleagues carry a name as well. A
  // direct room has no description.
  const createRoom = (title: string, participants: readonly ParticipantTarget[], kind = "GROUP") =>
    app.invoke<ListedRoom>("groupChats.createRoom", workspace.id, {
      title,
      description: kind === "GROUP" ? "预算、渠道与发布节奏" : "",
      visibility: "PRIVATE",
      kind,
      participants: participants.map(({ id, type }) => ({ id, type })),
    });

  const budget = await createRoom("2027 年度市场计划 · 华东区", [chen, maya, wang, li, agent]);
  const launch = await createRoom("春季发布会筹备", [chen, li]);
  const pricing = await createRoom("Pricing & packaging", [maya]);
  const direct = await createRoom(chen.name, [chen], "DIRECT");
  await createRoom(maya.name, [maya], "DIRECT");

  // They have been there for as long as the talk goes back.
  plane.sql.run`UPDATE chat_participants SET joined_at = joined_at - ${2000 * MINUTE}`;
  // Three speakers take turns with three texts, eleven minutes apart: the first line is 1500
  // minutes old, the eighteenth 1500 - 17 * 11 = 1313. All of them lie within the 2000 minutes by
  // which joining was moved back.
  const earlier = Array.from({ length: 18 }, (_, index): Said => ({
    by: [chen.id, maya.id, actorId][index % 3] ?? chen.id,
    text:
      [
        "第二版的渠道拆分我更新了。",
        "Looks good, one question about the Q4 baseline.",
        "收到，今天下午对一下。",
      ][index % 3] ?? "",
    minutesAgo: 1500 - index * 11,
  }));
  const ids = await talk(budget.id, [
    ...earlier,
    {
      by: maya.id,
      text: "Can we move the regional split to the second sheet? The board only reads the first page.",
      minutesAgo: 50,
    },
    {
      by: chen.id,
      text: "可以。华东区 Q4 的实际支出放在附件里，差旅下调 8%，展会新增两场。",
      minutesAgo: 44,
      files: ["华东区 Q4 实际支出.xlsx", "展会现场排期.pdf"],
    },
    {
      by: actorId,
      text: `${mentionToken(chen)} 按渠道和区域汇总三份表，给我一版可以直接发给董事会的预算对比。`,
      minutesAgo: 30,
    },
  ]);
  // The third from the end is the question about the regional split: 18 earlier lines and three
  // more make 21 ids, and this is the one at index 18.
  await app.invoke("groupChats.pinMessage", workspace.id, budget.id, ids.at(-3));
  await app.invoke(
    "groupChats.updateAnnouncement",
    workspace.id,
    budget.id,
    "预算终稿 1 月 29 日前提交，模板见附件；超出去年 110% 的请先说明。",
    "SILENT",
    { content: "", fileIds: [] },
  );
  // Marks the 21 messages stored so far as read. It has to come before the answers are stored, or
  // there would be no later messages left to be unread.
  await app.invoke("groupChats.markRead", workspace.id, budget.id, ids.length);
  const answers: readonly Said[] = [
    { by: wang.id, text: "财务口径周一已经统一，导出那份是最新的。😀", minutesAgo: 12 },
    {
      by: wang.id,
      text: "**三点注意**\n\n1. 含税与不含税分开\n2. 汇率用 12 月均值\n3. 展会费用归到渠道",
      minutesAgo: 11,
    },
    {
      by: maya.id,
      text: `${mentionToken({ id: actorId, name: "ann", type: "MEMBER" })} reconcile the December invoices with https://example.com/export, please.`,
      minutesAgo: 6,
    },
  ];
  await talk(budget.id, answers);
  // The last line carries the work item as JSON with the slug of the workspace, which is why the
  // item has to be created before this talk.
  await talk(launch.id, [
    { by: li.id, text: "场地那边要押金，周四前能确认吗？", minutesAgo: 25 },
    { by: chen.id, text: "主视觉定了这一版，邀请函照这个配色。", minutesAgo: 16, files: ["主视觉 v2.png"] },
    {
      by: chen.id,
      text: `cvn-shared-task:v1:${JSON.stringify({ workspaceSlug: workspace.slug, taskId: item.id })}`,
      minutesAgo: 15,
    },
  ]);
  await talk(pricing.id, [
    { by: maya.id, text: "The enterprise tier needs a second look.", minutesAgo: 1600 },
  ]);
  await talk(direct.id, [
    { by: actorId, text: "明天的会改到十点可以吗？", minutesAgo: 90 },
    { by: chen.id, text: "好的，周五前给你。", minutesAgo: 80 },
  ]);
  return { budget, launch, direct };
}
