/*
 * Runs a piece of work for a member through an engine built on their stored login. The application
 * and the login are checked first, and if either is missing the caller gets undefined and the work
 * never starts. A failure of the work is passed on, after an expired login has been removed.
 */
import type {
  DesktopOstrelKeltService,
  OstrelApplication,
} from "@corvane/assistant-runtime/ostrel-kelt/ostrelKelt.ts";
import type { ControlPlane } from "../module.ts";
import { addressesOf, applicationTable, isServed } from "./applications.ts";
import { dropKeltSession, readKeltSession, type KeltMember } from "./keltSessions.ts";

export interface MemberEngine {
  readonly engine: DesktopOstrelKeltService;
  readonly application: OstrelApplication;
  readonly userId: string;
}

/** Works at the platform as a member, with the login that their desktop has shared; nothing without one. */
export async function asKeltMember<Result>(
  plane: ControlPlane,
  member: KeltMember,
  work: (engine: MemberEngine) => Promise<Result>,
): Promise<Result | undefined> {
  const found = applicationTable.find(plane, member, member.applicationId);
  if (found?.providerType !== "OSTREL_KELT" || !isServed(plane, found)) return undefined;
  const text = readKeltSession(plane, member, found.id);
  if (text === undefined) return undefined;
  // Loaded only once a login has been found, as the import at the top brings in types alone.
  const { DesktopOstrelKeltService, parseSharedLogin, storageWithLogin } =
    await import("@corvane/assistant-runtime/ostrel-kelt/ostrelKelt.ts");
  const session = parseSharedLogin(text);
  if (!session) return undefined;
  const engine = new DesktopOstrelKeltService({ storage: storageWithLogin(member, session) });
  const application = { id: found.id, pcBaseUrl: "", ...addressesOf(found) };
  try {
    return await work({ engine, application, userId: session.workflow.userId });
  } catch (failure) {
    // The text that was read goes along, so a login shared while the work ran differs from it and
    // stays.
    if (failure instanceof Error && failure.message === "OSTREL_KELT_AUTH_EXPIRED")
      dropKeltSession(plane, member, text);
    throw failure;
  }
}
