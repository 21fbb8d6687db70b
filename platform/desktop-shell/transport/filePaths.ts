import type { DevToolsRecord, DevToolsSession } from "../browser/devtools.ts";

/**
 * Provides native file paths to the shell's script in the page (`page/bridge/filePaths.ts`). The debugger is enabled
 * only while the page expects files, because it slows some of the page's code.
 */
export function provideFilePaths(session: DevToolsSession, ready: () => void): (expected: boolean) => void {
  let turn = 0;
  session.on("Debugger.paused", ({ callFrames: [frame] }) => {
    fillPaths(session, frame)
      .catch(() => undefined)
      .finally(() => session.post("Debugger.resume"));
  });
  return (expected) => {
    const own = ++turn;
    if (!expected) session.post("Debugger.disable");
    else
      session.send("Debugger.enable").then(
        () => own === turn && ready(),
        () => undefined,
      );
  };
}

/**
 * Paths of the files that the shell's script holds in `shellFiles` under `id`, read from its own context while
 * the page keeps running.
 */
export async function findFilePaths(
  session: DevToolsSession,
  worldName: string,
  id: string,
): Promise<readonly string[]> {
  const { frameTree } = await session.send("Page.getFrameTree");
  // Gives the context that already has this name.
  const { executionContextId } = await session.send("Page.createIsolatedWorld", {
    frameId: frameTree.frame.id,
    worldName,
  });
  const objectGroup = `file-paths-${id}`;
  try {
    const { result } = await session.send("Runtime.evaluate", {
      expression: `shellFiles.get(${JSON.stringify(id)})`,
      contextId: executionContextId,
      objectGroup,
    });
    return await pathsOf(session, result.objectId);
  } finally {
    session.post("Runtime.releaseObjectGroup", { objectGroup });
  }
}

async function fillPaths(session: DevToolsSession, { callFrameId }: DevToolsRecord): Promise<void> {
  const evaluate = (expression: string) =>
    session.send("Debugger.evaluateOnCallFrame", { callFrameId, expression, silent: true });
  const { result: files } = await evaluate("files");
  const paths = await pathsOf(session, files.objectId);
  await evaluate(`paths.push(...${JSON.stringify(paths)})`);
}

async function pathsOf(session: DevToolsSession, objectId: string): Promise<string[]> {
  const { result: fields } = await session.send("Runtime.getProperties", { objectId, ownProperties: true });
  const found = fields
    .filter(({ name }: DevToolsRecord) => /^\d+$/.test(name))
    .map(({ value }: DevToolsRecord) => session.send("DOM.getFileInfo", { objectId: value.objectId }));
  return (await Promise.all(found)).map(({ path }) => path);
}
