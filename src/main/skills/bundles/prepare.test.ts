/*
 * Runs real archives and loose files through the whole preparation, from unpacking to the finished
 * bundle. The archives are written on the spot, so a row can state its case by entry names alone.
 */
import { writeZip } from "@corvane/client-sdk/zip/writer.ts";
import { expect, test } from "vitest";
import { prepareAgentOwnedSkillFiles, prepareDesktopSkillUpload } from "./prepare.ts";

/**
 * The empty media type leaves the choice to the file's extension.
 */
const upload = (path: string, content: string | Uint8Array) => ({
  name: path.slice(path.lastIndexOf("/") + 1),
  path,
  mediaType: "",
  content: Buffer.from(content).toString("base64"),
});

const zip = (...names: string[]) => writeZip(names.map((name) => ({ name, content: "text" })));

test("an archive is re-rooted at its manifest, typed by extension and named after its file", async () => {
  // "my/" becomes the root since its manifest is the shallowest. "b/y.txt" lies outside and keeps
  // its path, and the system file under "__MACOSX" vanishes.
  const archive = await zip(
    "my/",
    "my/SKILL.md",
    "my/scripts/run.py",
    "my/sub/SKILL.md",
    "__MACOSX/my/._run.py",
    "b/y.txt",
  );
  // The manifest's content is plain "text" and names nothing, so the name comes from the archive's
  // file name.
  const { name, files } = prepareDesktopSkillUpload([upload("tool.ZIP", archive)]);
  expect(name).toBe("tool");
  expect(files.map(({ path, mediaType }) => `${path} ${mediaType}`)).toEqual([
    "SKILL.md text/markdown",
    "scripts/run.py text/x-python",
    "sub/SKILL.md text/markdown",
    "b/y.txt text/plain",
  ]);
});

// The third duplicate arises from re-rooting, which turns "top/a.txt" into a second "a.txt". In
// the last row the folder and the system file don't count, so the archive is empty.
test.each([
  [["SKILL.md", "../escape.sh"], "PATH_INVALID"],
  [["SKILL.md", "a\\..\\..\\escape.sh"], "PATH_INVALID"],
  [["SKILL.md", "/etc/profile"], "PATH_INVALID"],
  [["SKILL.md", "C:/boot.ini"], "PATH_INVALID"],
  [["SKILL.md", "a.txt", "A.TXT"], "DUPLICATE_PATH"],
  [["SKILL.md", "a", "a/b"], "DUPLICATE_PATH"],
  [["top/SKILL.md", "top/a.txt", "a.txt"], "DUPLICATE_PATH"],
  [["README.md"], "MANIFEST_MISSING"],
  [["a/SKILL.md", "b/SKILL.md"], "MULTIPLE_MANIFESTS"],
  [["a/", ".DS_Store"], "ZIP_EMPTY"],
])("an archive of %j is refused with %s", async (names, code) => {
  const archive = upload("skill.zip", await zip(...names));
  expect(() => prepareDesktopSkillUpload([archive])).toThrow(`DESKTOP_SKILL_${code}`);
});

test("files in which programs keep keys stay behind, whether they come loose, packed or for an agent", async () => {
  const pem = (kind: string) => `-----BEGIN ${kind}-----\nMII`;
  const keys = {
    ".env": "KEY=1",
    "a/.env.local": "",
    ".npmrc": "",
    "a/.netrc": "",
    "my.pem": pem("RSA PRIVATE KEY"),
  };
  // Near misses that must stay: an example file, a certificate in the same PEM format as the
  // private key above, and a ".key" file that holds no PEM text.
  const others = {
    "SKILL.md": "",
    ".env.example": "KEY=",
    "ca.pem": pem("CERTIFICATE"),
    "slides.key": "PK",
    "env.py": "",
  };
  const files = Object.entries({ ...others, ...keys });
  // The extra folder "my/" shows that `leftOut` has paths relative to the skill's root, not to the
  // upload.
  const loose = files.map(([name, content]) => upload(`my/${name}`, content));
  const archive = upload("my.zip", await writeZip(files.map(([name, content]) => ({ name, content }))));
  const pathsOf = (list: readonly { readonly path: string }[]) => list.map(({ path }) => path);
  for (const given of [loose, [archive]]) {
    const prepared = prepareDesktopSkillUpload(given);
    expect(prepared.leftOut).toEqual(Object.keys(keys));
    expect(pathsOf(prepared.files)).toEqual(Object.keys(others));
    expect(pathsOf(prepareAgentOwnedSkillFiles(given))).toEqual(Object.keys(others));
  }
});

test("a bomb is refused by its declared size", async () => {
  const archive = Buffer.from(await zip("data.bin"));
  // In a ZIP's central directory header the uncompressed size is at offset 24. It now claims 2 GiB
  // while the data stays tiny, so the refusal must come from the declared size.
  archive.writeUInt32LE(2 ** 31, archive.lastIndexOf("PK\x01\x02") + 24);
  expect(() => prepareDesktopSkillUpload([upload("a.zip", archive)])).toThrow(
    "DESKTOP_SKILL_FILE_TOO_LARGE:data.bin",
  );
});

// The cases cover a quoted name with characters to clean and escaped quotes; a capitalized key
// with a comment, a Windows line ending and a colon in the value; a value after blank lines and a
// folded description; and a missing name with a description that is cut to 2000 characters.
test.each([
  ['name: "My Skill!"\ndescription: "Say \\"hi\\""', "My-Skill", 'Say "hi"'],
  ["Name: demo # comment\r\ndescription: Use when: it fits", "demo", "Use when: it fits"],
  ["name:\n\n  周报\ndescription: >-\n  Two\n  lines\nlicense: none", "周报", "Two lines"],
  [`description: ${"x".repeat(2500)}`, "notes", "x".repeat(2000)],
])("front matter, case %#", (frontMatter, name, description) => {
  // The byte order mark in front must not hide the front matter.
  const prepared = prepareDesktopSkillUpload([upload("notes.md", `\ufeff---\n${frontMatter}\n---\nBody`)]);
  expect(prepared).toMatchObject({ name, description, files: [{ path: "SKILL.md" }] });
});

test("a worker's skill may come as one archive inside another", async () => {
  const content = await zip("skill/SKILL.md");
  const outer = async (...names: string[]) => [
    upload("outer.zip", await writeZip(names.map((name) => ({ name, content })))),
  ];
  expect(prepareAgentOwnedSkillFiles(await outer("a.zip"))).toMatchObject([{ path: "SKILL.md" }]);
  // With two inner archives there is no telling which is the skill, so neither is opened.
  const two = await outer("a.zip", "b.zip");
  expect(() => prepareAgentOwnedSkillFiles(two)).toThrow("DESKTOP_AGENT_SKILL_MANIFEST_MISSING");
});
