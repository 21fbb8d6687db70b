import { hasControlCharacter, isOneOf } from "@corvane/client-sdk/validation/values.ts";
import type { DeepLink } from "../../shared/shell/deepLinks.ts";
import { requireRoute } from "../../shared/shell/routes.ts";

const SCHEME = "corvane:";
const ENTITY_KINDS = ["work", "file", "chat", "markdown", "mcp"] as const;
/** Any version: the ids come from links that other programs wrote. */
const ENTITY_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;
/** Without the characters that people mix up when they read a code aloud. */
const INVITATION_CODE = /^[2-9A-HJ-NP-Za-km-z]{48}$/;

function invalid(): never {
  throw new Error("DEEP_LINK_INVALID");
}

function denied(): never {
  throw new Error("DEEP_LINK_DENIED");
}

function readParameter(url: URL, name: string, maximum: number): string {
  const value = url.searchParams.get(name) ?? "";
  const fits = value.length >= 1 && value.length <= maximum;
  return fits && !hasControlCharacter(value) ? value : invalid();
}

/** Reads a link that the system handed to the application; whatever is not exactly a known form fails. */
export function parseDeepLink(rawUrl: string): DeepLink {
  const url = URL.parse(rawUrl) ?? invalid();
  if (url.protocol !== SCHEME || url.username || url.password || url.port) return denied();
  const [kind, target, ...rest] = [url.hostname, ...url.pathname.split("/").filter(Boolean)];
  if (kind === "auth" && target === "callback" && rest.length === 0) {
    if (url.hash || [...url.searchParams.keys()].toSorted().join() !== "code,state") return invalid();
    return { kind, code: readParameter(url, "code", 2048), state: readParameter(url, "state", 512) };
  }
  const bare = !url.search && !url.hash && rest.length === 0;
  if (kind === "invite" && target !== undefined && rest.length === 0) {
    return bare && INVITATION_CODE.test(target) ? { kind, invitationCode: target } : invalid();
  }
  if (isOneOf(kind, ENTITY_KINDS)) {
    return bare && target !== undefined && ENTITY_ID.test(target) ? { kind, id: target } : invalid();
  }
  return denied();
}

/** Keeps accepted links, oldest first, until a page takes them. */
export class DeepLinkInbox {
  readonly #capacity: number;
  readonly #pending = new Map<string, DeepLink>();

  constructor(capacity = 32) {
    if (!Number.isInteger(capacity) || capacity < 1 || capacity > 256) {
      throw new Error("DEEP_LINK_QUEUE_LIMIT_INVALID");
    }
    this.#capacity = capacity;
  }

  accept(rawUrl: string): DeepLink {
    return this.#keep(parseDeepLink(rawUrl));
  }

  /** A page that another of the application's windows leads to. */
  openPage(route: string): void {
    requireRoute(route);
    this.#keep({ kind: "page", route });
  }

  #keep(link: DeepLink): DeepLink {
    const key = JSON.stringify(link);
    if (this.#pending.has(key)) throw new Error("DEEP_LINK_REPLAY");
    if (this.#pending.size >= this.#capacity) throw new Error("DEEP_LINK_QUEUE_FULL");
    this.#pending.set(key, link);
    return link;
  }

  consume(): DeepLink | null {
    for (const [key, link] of this.#pending) {
      this.#pending.delete(key);
      return link;
    }
    return null;
  }
}
