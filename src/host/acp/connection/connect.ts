import { bindWorkbenchAccess } from "../../../main/identity/ownerAccess.ts";
import { readStdout } from "./reading.ts";
import type { AcpSession } from "../state.ts";
import { finish } from "./termination.ts";
import type { AcpConnection } from "./transport.ts";
import { failWrite } from "./wire.ts";

const MAXIMUM_DIAGNOSTIC = 65_536;
const KEPT_DIAGNOSTIC = 8192;

/** A runtime's error output is for information; it fails nothing. */
function receiveDiagnostic(session: AcpSession, chunk: Buffer): void {
  const message = chunk.toString().slice(0, MAXIMUM_DIAGNOSTIC);
  if (message === "") return;
  session.stderrTail = (session.stderrTail + message).slice(-KEPT_DIAGNOSTIC);
  session.updates.push({ kind: "diagnostic", level: "info", message });
}

/**
 * Follows the transport from here to its end. The runtime may belong to another call than the session,
 * so everything that it sends is handled in the context of the session's owner.
 */
export function connect(session: AcpSession): void {
  const child: AcpConnection = session.child;
  const end = Promise.withResolvers<number | null>();
  child.stderr.on("data", (chunk: Buffer) => receiveDiagnostic(session, chunk));
  child.stdin.on(
    "error",
    bindWorkbenchAccess((failure: Error) => failWrite(session, failure)),
  );
  child.on(
    "error",
    bindWorkbenchAccess(({ message }: Error) => session.fail(new Error(`ACP_PROCESS_ERROR: ${message}`))),
  );
  child.once("close", end.resolve);
  void follow(session, end.promise);
}

async function follow(session: AcpSession, end: Promise<number | null>): Promise<void> {
  // An output error adds nothing to what the transport's close reports.
  await readStdout(session).catch(() => undefined);
  finish(session, await end);
}
