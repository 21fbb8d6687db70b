/*
 * Runs the link importer with the real bundling code against a table of canned replies, so a test
 * depends on no network. A case pairs a link with the exact addresses the importer may ask for; an
 * address missing from the table answers 404, so a case fails if the importer builds an address
 * differently. The helper also records each request with its authorization header, which lets the
 * tests check where the token goes and that a refused redirect is not followed. One last test
 * checks link validation alone, without any requests.
 */
import { validateSkillImportSource } from "@corvane/client-sdk/skills/importSources.ts";
import { writeZip } from "@corvane/client-sdk/zip/writer.ts";
import { expect, test } from "vitest";
import { skillBundles } from "../../../host/skills/bundles.ts";
import { downloadSkillBundle } from "./download.ts";
import { createRemote } from "./remote.ts";

const API = "https://api.github.com/repos/acme/tools";
const RAW = "https://raw.githubusercontent.com/acme/tools";
const MIRROR = "https://cdn.jsdelivr.net/gh/acme/tools";
const HUB = "https://clawhub.ai/api/v1/skills/pdf";
const MANIFEST = "---\nname: other\n---";

/**
 * Keys are full request addresses. A string is sent as a text body, a plain object as JSON, a
 * Response as it stands, and an Error makes the request itself fail.
 */
type Site = Record<string, string | object>;

function download(link: string, site: Site) {
  const requests: { url: string; token: string | null }[] = [];
  const fetchImpl = async (url: string, init: RequestInit) => {
    // Recorded before the reply is chosen, so requests that fail or get a 404 are counted too.
    requests.push({ url, token: new Headers(init.headers).get("authorization") });
    // Many cases leave out the repository's own address; the 404 then makes the importer fall back
    // to the branch "main".
    const reply = site[url] ?? new Response(null, { status: 404 });
    if (reply instanceof Error) throw reply;
    return reply instanceof Response
      ? reply
      : typeof reply === "string"
        ? new Response(reply)
        : Response.json(reply);
  };
  return {
    requests,
    bundle: downloadSkillBundle(createRemote(fetchImpl as typeof fetch, "secret"), link, skillBundles),
  };
}

/**
 * No size is given, so the importer counts each listed file as 0 bytes until its content arrives.
 */
const blobs = (...paths: string[]) => paths.map((path) => ({ path, type: "blob", mode: "100644" }));
const redirect = (location: string) => new Response(null, { status: 302, headers: { location } });

test("a repository's preferred skill comes without links, from the mirror where GitHub can't be reached", async () => {
  // This mode marks a symbolic link, so the file must be missing from the bundle although it lies
  // in the chosen folder.
  const link = { path: "skills/tools/key", type: "blob", mode: "120000" };
  const { bundle, requests } = download("https://www.github.com/acme/tools.git", {
    [API]: { default_branch: "dev" },
    [`${API}/git/trees/dev?recursive=1`]: {
      tree: [...blobs("x/SKILL.md", "skills/tools/a b.py", "skills/tools/SKILL.md"), link],
    },
    [`${RAW}/dev/skills/tools/SKILL.md`]: "# Tools",
    [`${RAW}/dev/skills/tools/a%20b.py`]: new TypeError("fetch failed"),
    [`${MIRROR}@dev/skills/tools/a%20b.py`]: "print(1)",
  });
  // "skills/tools" wins over "x" because its last part is the repository's name. The manifest
  // comes first although "a b.py" precedes it in the tree.
  expect(await bundle).toMatchObject({ name: "tools", files: [{ path: "SKILL.md" }, { path: "a b.py" }] });
  // The failed request to the raw host still carried the token; the retry on the mirror must not.
  expect(requests.filter(({ token }) => token !== "Bearer secret")).toEqual([
    { url: `${MIRROR}@dev/skills/tools/a%20b.py`, token: null },
  ]);
});

// The third value is the expected bundle name. In the first case the API's list is marked as
// truncated, so the mirror's list is used and its leading "/" removed. For "pdf" on the directory
// site, three folders answer 404 before "pdf/SKILL.md" is found.
test.each<[string, Site, string]>([
  [
    "https://github.com/acme/tools",
    {
      [`${API}/git/trees/main?recursive=1`]: { tree: [], truncated: true },
      "https://data.jsdelivr.com/v1/package/gh/acme/tools@main/flat": { files: [{ name: "/SKILL.md" }] },
      [`${RAW}/main/SKILL.md`]: MANIFEST,
    },
    "other",
  ],
  ["https://skills.sh/acme/tools/pdf", { [`${RAW}/main/pdf/SKILL.md`]: "text" }, "pdf"],
  [
    `${RAW}/main/guide.md`,
    { [`${RAW}/main/guide.md`]: redirect(`${MIRROR}/guide.md`), [`${MIRROR}/guide.md`]: "text" },
    "guide",
  ],
  [
    "https://clawhub.ai/someone/pdf",
    {
      [HUB]: { skill: { displayName: "PDF Tools" }, latestVersion: { version: "1.2" } },
      [`${HUB}/versions/1.2`]: { version: { files: [{ path: "SKILL.md" }] } },
      [`${HUB}/file?path=SKILL.md&version=1.2`]: MANIFEST,
    },
    "PDF-Tools",
  ],
  [
    `${MIRROR}/pack.zip`,
    {
      [`${MIRROR}/pack.zip`]: new Response(await writeZip([{ name: "top/SKILL.md", content: "text" }]), {
        headers: { "content-type": "application/zip" },
      }),
    },
    "pack",
  ],
])("%s is imported", async (link, site, name) => {
  const { files, ...bundle } = await download(link, site).bundle;
  expect(bundle.name).toBe(name);
  // An imported bundle can hold its files as a Blob of JSON text instead of a list, so both forms
  // are brought to a list first.
  expect(files instanceof Blob ? JSON.parse(await files.text()) : files).toMatchObject([
    { path: "SKILL.md" },
  ]);
});

// The long text is one byte over the limit of 1,048,576. The root manifest is refused for "pdf"
// because it names its skill "other". "%#" adds the case number, as two cases share a link.
test.each<[string, Site, string]>([
  [
    "https://github.com/acme/tools",
    { [`${API}/git/trees/main?recursive=1`]: { tree: blobs("a/SKILL.md", "b/SKILL.md") } },
    "MULTIPLE_MANIFESTS",
  ],
  ["https://github.com/acme/tools/blob/main/README.md", {}, "GITHUB_FILE_INVALID"],
  ["https://github.com/acme/tools/issues", {}, "GITHUB_PATH_INVALID"],
  ["https://skills.sh/acme/tools/pdf", { [`${RAW}/main/SKILL.md`]: MANIFEST }, "SKILLS_SH_NOT_FOUND"],
  [`${RAW}/main/a.md`, { [`${RAW}/main/a.md`]: new Response(null, { status: 500 }) }, "DOWNLOAD_HTTP_500"],
  [`${RAW}/main/a.md`, { [`${RAW}/main/a.md`]: "x".repeat(1_048_577) }, "REMOTE_FILE_TOO_LARGE"],
  ["https://clawhub.ai/pdf", { [HUB]: new DOMException("", "TimeoutError") }, "DOWNLOAD_TIMEOUT"],
  [`${MIRROR}/pack.zip`, { [`${MIRROR}/pack.zip`]: "<html>" }, "REMOTE_ZIP_MEDIA_INVALID"],
])("%s fails, case %#", async (link, site, code) => {
  await expect(download(link, site).bundle).rejects.toThrow(`DESKTOP_SKILL_${code}`);
});

// An unlisted host, plain HTTP, and a port written out although it is the default one. The last
// looks the same as an allowed address once parsed.
test.each(["https://169.254.169.254/", "http://api.github.com/x", "https://api.github.com:443/x"])(
  "a redirect to %s is never requested",
  async (location) => {
    const { bundle, requests } = download(`${RAW}/main/a.md`, { [`${RAW}/main/a.md`]: redirect(location) });
    await expect(bundle).rejects.toThrow("DESKTOP_SKILL_IMPORT_URL_DENIED");
    // The single request is the one that answered with the redirect.
    expect(requests).toHaveLength(1);
  },
);

test("a link is fetched over HTTPS, and only from a known site", () => {
  expect(validateSkillImportSource(" http://github.com/a/b#x ")).toEqual({
    valid: true,
    normalizedSource: "https://github.com/a/b",
  });
  // The host has to match as a whole; starting with a known name isn't enough.
  expect(validateSkillImportSource("https://github.com.evil.test/a/b")).toEqual({
    valid: false,
    error: "UNSUPPORTED",
  });
});
