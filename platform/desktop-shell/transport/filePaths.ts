import type { DevToolsRecord, DevToolsSession } from "../browser/devtools.ts";

/**
 * Provides native file paths to the shell's script in the page (`page/filePaths.ts`). The debugger is enabled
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

async function fillPaths(session: DevToolsSession, { callFrameId }: DevToolsRecord): Promise<void> {
  const evaluate = (expression: string) =>
    session.send("Debugger.evaluateOnCallFrame", { callFrameId, expression, silent: true });
  const { result: files } = await evaluate("files");
  const { result: fields } = await session.send("Runtime.getProperties", {
    objectId: files.objectId,
    ownProperties: true,
  });
  const found = fields
    .filter(({ name }: DevToolsRecord) => /^\d+$/.test(name))
    .map(({ value: { objectId } }: DevToolsRecord) => session.send("DOM.getFileInfo", { objectId }));
  const paths = (await Promise.all(found)).map(({ path }) => path);
  await evaluate(`paths.push(...${JSON.stringify(paths)})`);
}
