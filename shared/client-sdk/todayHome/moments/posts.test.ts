/*
 * Feeds the moment parsers with records that are valid by default and bent in one place, then
 * expects either the exact value back or an error with a fixed code. The builders spread `rest`
 * last, so a case names only the fields it changes, and the smaller records go into post() as its
 * lists. PNG files are put together chunk by chunk, with lengths and checksums worked out anew, so
 * that a refusal comes from what the case has changed.
 */
import { deflateSync } from "node:zlib";
import { expect, test } from "vitest";
import { crc32 } from "../../zip/crc32.ts";
import { parseTodayMomentArtwork, todayMomentArtworkPngSize } from "./artwork.ts";
import { parseTodayMomentImageContent } from "./images.ts";
import {
  parseTodayMomentsComment,
  parseTodayMomentsPost,
  parseTodayMomentsSource,
  parseTodayMomentsWorkAction,
} from "./posts.ts";

/**
 * The last group of a UUID has twelve digits and eleven are given here, so `last` must be exactly
 * one hexadecimal digit.
 */
const ids = (last: string) => `0198f0c2-7a10-7bbb-8ccc-00000000000${last}`;
const [POST, OTHER] = [ids("a"), ids("b")];
const time = "2026-05-04T08:00:00.000Z";
const digest = "0".repeat(64);

const comment = (id: string, rest: object = {}) => ({
  id: ids(id),
  postId: POST,
  authorType: "user",
  body: "Thanks",
  createdAt: time,
  replyState: "pending",
  memberId: "5f0c6a52-7f0e-4c53-9a43-0d5f6c1b7e11",
  memberName: "",
  memberStatus: "ACTIVE",
  ...rest,
});
/**
 * The member fields are taken out, not set to undefined, because a companion's comment may not
 * carry them and toStrictEqual would count a key that holds undefined.
 */
const reply = (rest: object = {}) => {
  const { memberId: _id, memberName: _name, memberStatus: _status, ...shared } = comment("2");
  return { ...shared, authorType: "companion", replyState: "replied", ...rest };
};
const action = (rest: object = {}) => ({
  id: OTHER,
  postId: POST,
  prompt: "Do it",
  locale: "en-US",
  status: "draft",
  files: [],
  createdAt: time,
  updatedAt: time,
  ...rest,
});
/**
 * "session 1" is no UUID. That is fine for the desktop, but makes the same binding invalid once a
 * case changes the origin to "web".
 */
const bound = { origin: "desktop", executionRef: "session 1", turnSequence: 1 };
/**
 * The source has to fit the desktop origin of `bound`; a result also needs the id of the comment
 * that reports it.
 */
const ended = { ...bound, resultSource: "DESKTOP_HOST_RECORD", resultCommentId: OTHER };
const file = { fileId: OTHER, sha256: digest, fileName: "a.md", mediaType: "text/markdown" };
const image = (index: number) => ({
  fileId: `5f0c6a52-7f0e-4c53-9a43-0d5f6c1b7e1${index}`,
  fileName: "a.png",
  mediaType: "image/png",
});
/**
 * The id and the file extension are in capitals on purpose: both must be accepted, and the id is
 * expected back in small letters.
 */
const artwork = {
  mediaId: OTHER.toUpperCase(),
  kind: "EXPLANATORY",
  fileName: "a.PNG",
  mediaType: "image/png",
  locale: "en-US",
  altText: "Progress",
  width: 1280,
  height: 1250,
  length: 1,
  sha256: digest,
  rendererVersion: "bar-1",
  createdAt: time,
};
/**
 * Valid as it stands: the state is "original", so both texts and both locales are equal, and a
 * count of 40 leaves room for the few comments that a case adds.
 */
const post = (rest: object = {}) => ({
  id: POST,
  body: "Done",
  locale: "en-US",
  originalBody: "Done",
  originalLocale: "en-US",
  bodyState: "original",
  kind: "work-update",
  publishedAt: time,
  publisher: { key: `companion:${OTHER}`, name: "", avatar: "aurora", identity: "" },
  sources: [],
  images: [],
  artwork: null,
  liked: false,
  saved: false,
  following: false,
  suppressed: false,
  commentCount: 40,
  comments: [],
  workActions: [],
  ...rest,
});
const images = (count: number) => Array.from({ length: count }, (_, index) => image(index));

test("a post is read into exactly its fields", () => {
  // Eight images and the artwork make nine pictures, which is just the limit.
  const full = post({
    images: images(8),
    artwork,
    comments: [comment("1"), reply({ workActionId: OTHER, resultStatus: "failed" })],
    workActions: [action()],
    sources: [{ type: "NEWS", sourceId: "1", title: "News", url: "HTTPS://Example.com" }],
  });
  // An unknown key on the post is dropped without an error. On an artwork the same key is refused,
  // as a later test shows.
  const read = parseTodayMomentsPost({ ...full, more: 1 });
  expect(read).toStrictEqual({
    ...full,
    artwork: { ...artwork, mediaId: OTHER },
    sources: [{ type: "NEWS", sourceId: "1", title: "News", url: "https://example.com/" }],
  });
  // The two locales differ here, which only the state "ready" permits.
  expect(parseTodayMomentsPost(post({ locale: "zh-CN", body: "完成", bodyState: "ready" })).body).toBe(
    "完成",
  );
});

// Each value is valid but for the one rule that its title names. Nine images and an artwork, for
// example, make ten pictures where nine may be.
test.each<[string, (value: unknown) => unknown, object]>([
  ["a pending translation", parseTodayMomentsPost, post({ locale: "zh-CN", bodyState: "pending" })],
  ["nine images and an artwork", parseTodayMomentsPost, post({ images: images(9), artwork })],
  ["more comments than counted", parseTodayMomentsPost, post({ commentCount: 0, comments: [comment("1")] })],
  ["another post's comment", parseTodayMomentsPost, post({ comments: [comment("1", { postId: OTHER })] })],
  ["a companion that waits", parseTodayMomentsComment, reply({ replyState: "pending" })],
  [
    "a member's work",
    parseTodayMomentsComment,
    comment("1", { workActionId: OTHER, resultStatus: "failed" }),
  ],
  ["a bound draft", parseTodayMomentsWorkAction, action(bound)],
  ["work that runs nowhere", parseTodayMomentsWorkAction, action({ status: "running" })],
  ["work on the web", parseTodayMomentsWorkAction, action({ status: "running", ...bound, origin: "web" })],
  ["success without files", parseTodayMomentsWorkAction, action({ status: "succeeded", ...ended })],
  [
    "no output with a file",
    parseTodayMomentsWorkAction,
    action({ status: "succeeded-no-output", ...ended, files: [file] }),
  ],
  ["news without an address", parseTodayMomentsSource, { type: "NEWS", sourceId: "1", title: "a" }],
  ["an open address", parseTodayMomentsSource, { type: "TODO", sourceId: "1", title: "a", url: "http://a/" }],
  ["a login", parseTodayMomentsSource, { type: "TODO", sourceId: "1", title: "a", url: "https://b@a/" }],
  [
    "a topic in capitals",
    parseTodayMomentsSource,
    { type: "MEMORY_TOPIC", sourceId: `zh-CN:${"A".repeat(32)}`, title: "a" },
  ],
])("%s is refused", (_what, read, value) => {
  expect(() => read(value)).toThrow("TODAY_MOMENTS_RESPONSE_INVALID");
});

// The failed work has no files and still passes, since only "succeeded" demands one.
test.each([
  action({ status: "running", ...bound }),
  action({ status: "succeeded", ...ended, files: [file] }),
  action({ status: "failed", ...ended }),
])("work in its states is accepted", (value) => {
  expect(parseTodayMomentsWorkAction(value, POST, OTHER)).toStrictEqual(value);
  // The value itself is valid; it is refused because it belongs to POST and another post was asked
  // for.
  expect(() => parseTodayMomentsWorkAction(value, OTHER)).toThrow("TODAY_MOMENTS_RESPONSE_INVALID");
});

test.each([{ height: 1280 }, { createdAt: "2026-05-04T08:00:00+08:00" }, { more: 1 }])(
  "an artwork with %j is refused, also inside a post",
  (change) => {
    const wrong = { ...artwork, ...change };
    expect(() => parseTodayMomentArtwork(wrong)).toThrow("TODAY_MOMENTS_ARTWORK_RESPONSE_INVALID");
    // The artwork keeps its own error code inside a post, so a caller can tell it from a fault in
    // the post's other fields.
    expect(() => parseTodayMomentsPost(post({ artwork: wrong }))).toThrow(
      "TODAY_MOMENTS_ARTWORK_RESPONSE_INVALID",
    );
  },
);

/**
 * The length counts the data alone, while the checksum covers the type and the data. An empty
 * chunk therefore takes 12 bytes: 4 for the length, 4 for the type and 4 for the checksum.
 */
function chunk(type: string, data: Uint8Array = new Uint8Array()): Buffer {
  const body = Buffer.concat([Buffer.from(type), data]);
  const [length, crc] = [Buffer.alloc(4), Buffer.alloc(4)];
  length.writeUInt32BE(data.length);
  crc.writeUInt32BE(crc32(body));
  return Buffer.concat([length, body, crc]);
}
/**
 * Width and height take the first eight bytes, then come a bit depth of 8 and colour type 6. The
 * last three bytes stay zero.
 */
function header(width: number, height: number): Buffer {
  const data = Buffer.alloc(13);
  data.writeUInt32BE(width);
  data.writeUInt32BE(height, 4);
  data.set([8, 6], 8);
  return chunk("IHDR", data);
}
const signature = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);
const pixels = chunk("IDAT", deflateSync(Buffer.alloc(5)));
/**
 * Nothing is added or sorted, so a case can leave out, repeat or move any chunk, the header and
 * the end included.
 */
const png = (...chunks: Buffer[]) => Buffer.concat([signature, ...chunks]);

test("only one whole, unanimated PNG passes", () => {
  const end = chunk("IEND");
  const whole = png(header(2, 3), chunk("tEXt", Buffer.from("a")), pixels, end);
  expect(todayMomentArtworkPngSize(whole)).toEqual({ width: 2, height: 3 });
  const damaged = Buffer.from(whole);
  // This byte belongs to the checksum of IEND and was 0x82, so the chunk no longer matches it.
  damaged[damaged.length - 1] = 0;
  // In order: a wrong checksum, a byte after the end, an animation chunk, a second header, no
  // pixel data, a width of 1281, a header that isn't first, and no IEND, whose 12 bytes are cut
  // off.
  for (const wrong of [
    damaged,
    Buffer.concat([whole, Buffer.alloc(1)]),
    png(header(2, 3), chunk("acTL", Buffer.alloc(8)), pixels, end),
    png(header(2, 3), header(2, 3), pixels, end),
    png(header(2, 3), chunk("tEXt", Buffer.alloc(30)), end),
    png(header(1281, 1), pixels, end),
    png(pixels, header(2, 3), end),
    whole.subarray(0, -12),
  ])
    expect(() => todayMomentArtworkPngSize(wrong)).toThrow("TODAY_MOMENTS_ARTWORK_RESPONSE_INVALID");
});

test("image content is copied, and never empty", () => {
  const bytes = Buffer.from("a");
  const content = { mediaType: "image/png", evidenceState: "recorded" };
  const read = parseTodayMomentImageContent({ ...content, bytes });
  // The source is changed after reading. 97 is the code of "a", so the result must hold bytes of
  // its own.
  bytes[0] = 0;
  expect(read.bytes[0]).toBe(97);
  // The sizes just outside the range: nothing, and one byte more than 16 MiB.
  for (const size of [0, 16 * 1024 * 1024 + 1])
    expect(() => parseTodayMomentImageContent({ ...content, bytes: new Uint8Array(size) })).toThrow(
      "TODAY_MOMENTS_IMAGE_RESPONSE_INVALID",
    );
});
