import type {
  DesktopOstrelKeltService,
  OstrelApplication,
} from "@corvane/assistant-runtime/ostrel-kelt/ostrelKelt.ts";
import type { ControlPlane } from "../module.ts";
import { addressesOf, applicationTable, type TodoApplication } from "./applications.ts";
import { dropKeltSession, readKeltSession, type KeltMember } from "./keltSessions.ts";

export interface MemberEngine {
  readonly engine: DesktopOstrelKeltService;
  readonly application: OstrelApplication;
  readonly userId: string;
}

const isServed = (application: TodoApplication | undefined): application is TodoApplication =>
  application?.enabled === true && application.providerType === "OSTREL_KELT";

/** Works at the platform as a member, with the login that their desktop has shared; nothing without one. */
export async function asKeltMember<Result>(
  plane: ControlPlane,
  member: KeltMember,
  work: (engine: MemberEngine) => Promise<Result>,
): Promise<Result | undefined> {
  const found = applicationTable.find(plane, member, member.applicationId);
  const text = isServed(found) ? readKeltSession(plane, member, found.id) : undefined;
  if (!isServed(found) || text === undefined) return undefined;
  const { DesktopOstrelKeltService, parseSharedLogin, storageWithLogin } =
    await import("@corvane/assistant-runtime/ostrel-kelt/ostrelKelt.ts");
  const session = parseSharedLogin(text);
  if (!session) return undefined;
  const engine = new DesktopOstrelKeltService({ storage: storageWithLogin(member, session) });
  const application = { id: found.id, pcBaseUrl: "", ...addressesOf(found) };
  try {
    return await work({ engine, application, userId: session.workflow.userId });
  } catch (failure) {
    if (failure instanceof Error && failure.message === "OSTREL_KELT_AUTH_EXPIRED")
      dropKeltSession(plane, member, text);
    throw failure;
  }
}
