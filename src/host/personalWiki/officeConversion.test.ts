/*
 * Tests the chain of converters from the local one to the server. Shell scripts named in
 * environment variables stand in for MarkItDown and the office suite, so neither has to be
 * installed. The later tests make the first converter fail, to reach the built-in extraction and
 * the server behind it. The server is first a bare loopback one that returns a ready document,
 * then a real test control plane.
 */
import { writeFile } from "node:fs/promises";
import path from "node:path";
import { sampleDocument, sampleWorkbook } from "@corvane/client-sdk/documents/testing/samples.ts";
import { DOCX_MEDIA_TYPE } from "@corvane/client-sdk/files/documentPreview.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { startTestWorkspace } from "../../../platform/control-plane/testing/controlPlane.ts";
import type { ScopeIdentity } from "../../main/identity/workspaceScope.ts";
import { createPersonalWikiLegacyOfficeConverter } from "../../main/personalWiki/legacyOfficeConverter.ts";
import { openLoopbackServer } from "../network/loopbackServer.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { convertPersonalWikiOfficeFile } from "./officeConversion.ts";

const lossy = async () => "\uFFFD";

/**
 * Executable, because some of these files are scripts that are run as commands.
 */
async function fileOf(name: string, content: string | Uint8Array): Promise<string> {
  const file = path.join(await temporaryFolder(), name);
  await writeFile(file, content, { mode: 0o755 });
  return file;
}

test("MarkItDown comes first and starts in an empty folder; text that it damaged is extracted again", async () => {
  const source = await fileOf("a.XLSX", await sampleWorkbook());
  // `ls -A` prints nothing only in an empty folder, so any stray file would show up in the result.
  // The script then writes a CRLF, the name of its argument and a trailing space; the expected
  // text shows the line break normalized, the space trimmed and the extension in lower case.
  vi.stubEnv(
    "CORVANE_MARKITDOWN_COMMAND",
    await fileOf("converter", '#!/bin/sh\nls -A; printf "a\\r\\n${1##*/} "'),
  );
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(await convertPersonalWikiOfficeFile(source, "zh-CN")).toEqual({
    converter: "MARKITDOWN",
    markdown: "a\nsource.xlsx",
  });
  expect(await convertPersonalWikiOfficeFile(source, "zh-CN", lossy)).toEqual({
    converter: "CORVANE",
    markdown: expect.stringContaining("## 工作表 2: 销售\n\n| 第三季度销售 |"),
  });
  // An empty file is refused by its size, before any converter runs.
  await expect(convertPersonalWikiOfficeFile(await fileOf("a.doc", ""), "zh-CN")).rejects.toThrow(
    "OFFICE_FILE_INVALID",
  );
});

test("a binary format goes through the current workspace's server, which must return the requested type", async () => {
  const converted = await sampleDocument();
  let mediaType = "";
  // Echoes the requested type as its own unless `mediaType` is set, which lets a later step return
  // the wrong one.
  const server = await openLoopbackServer(
    ({ headers }, response) =>
      void response.setHeader("Content-Type", mediaType || headers.accept!).end(converted),
    "BIND_FAILED",
  );
  onTestFinished(() => server.close());
  const identity = {
    status: async () => ({
      authenticated: true,
      currentWorkspaceId: "w",
      workspaces: [{ id: "w", tenantId: "t" }],
    }),
    requireSession: async () => ({ accessToken: "a" }),
  } as unknown as ScopeIdentity;
  const source = await fileOf("a.doc", "binary");
  const convertIn = (workspaceId: string) =>
    convertPersonalWikiOfficeFile(source, "en-US", lossy, (request) =>
      createPersonalWikiLegacyOfficeConverter(server.baseUrl, identity)(workspaceId, request),
    );

  expect(await convertIn("w")).toEqual({
    converter: "LIBREOFFICE",
    markdown: expect.stringContaining("季度报告"),
  });
  // The scope error reaches the caller as it is: a failure of the server step isn't swallowed like
  // one of MarkItDown.
  await expect(convertIn("other")).rejects.toThrow("WORKSPACE_SCOPE_DENIED");
  mediaType = "text/html";
  await expect(convertIn("w")).rejects.toThrow("OFFICE_CONVERSION_UNAVAILABLE");
  // Without a server converter, the binary file goes to the built-in extraction, which can't read
  // it.
  await expect(convertPersonalWikiOfficeFile(source, "en-US", lossy)).rejects.toThrow(
    "OFFICE_CONVERSION_UNAVAILABLE",
  );
});

test("the control plane converts a binary format with its office suite, for members only", async () => {
  const { plane, scope } = await startTestWorkspace();
  const { tenantId, workspaceId, accessToken } = scope;
  const converted = await fileOf("converted", await sampleDocument());
  // The script succeeds only if its working folder holds the uploaded text as "source.doc". It
  // then copies the sample document to "source" with the ninth argument as extension, where the
  // result is expected.
  vi.stubEnv(
    "CORVANE_LIBREOFFICE_COMMAND",
    await fileOf("office", `#!/bin/sh\ngrep -q binary source.doc && cp '${converted}' source.$9`),
  );
  onTestFinished(() => void vi.unstubAllEnvs());
  const convertOnServer = createPersonalWikiLegacyOfficeConverter(plane.baseUrl(), {
    status: async () => ({
      authenticated: true,
      currentWorkspaceId: workspaceId,
      workspaces: [{ id: workspaceId, tenantId }],
    }),
    requireSession: async () => scope,
  } as unknown as ScopeIdentity);
  expect(
    await convertPersonalWikiOfficeFile(await fileOf("a.doc", "binary"), "en-US", lossy, (request) =>
      convertOnServer(workspaceId, request),
    ),
  ).toEqual({ converter: "LIBREOFFICE", markdown: expect.stringContaining("季度报告") });

  const url = `${plane.baseUrl()}/v1/tenants/${tenantId}/workspaces/${workspaceId}/files/office-conversions:convert`;
  const valid = {
    Authorization: `Bearer ${accessToken}`,
    "Content-Type": "application/msword",
    Accept: DOCX_MEDIA_TYPE,
  };
  // Each call alters one part of a request that is otherwise well formed, so each status can be
  // traced to that part.
  const statusOf = async (change: object, body = "binary") =>
    (await fetch(url, { method: "POST", headers: { ...valid, ...change }, body })).status;
  expect([
    await statusOf({ Authorization: "" }),
    await statusOf({ "Content-Type": DOCX_MEDIA_TYPE }),
    await statusOf({ Accept: "application/pdf" }),
    await statusOf({}, ""),
  ]).toEqual([401, 415, 406, 422]);
});
