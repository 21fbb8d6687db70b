import { createHash } from "node:crypto";
import type { DigitalCompanionMemory } from "@corvane/client-sdk/digitalCompanion/memory/items.ts";
import { visibleActiveMemories } from "@corvane/client-sdk/digitalCompanion/memory/merging.ts";
import type { CompanionMemoryOperation } from "@corvane/client-sdk/digitalCompanion/memory/requests.ts";
import type { CompanionMemoryKind } from "@corvane/client-sdk/digitalCompanion/memory/vocabulary.ts";
import {
  memoryBrowseCategories,
  type MemoryLibraryItem,
} from "@corvane/client-sdk/digitalCompanion/memoryResponses.ts";
import { holdsWords } from "@corvane/localization/nameSearch.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { newId } from "../ids.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import { announceMemoryChange, makeHead, readFacts, readHead, type Member } from "./facts.ts";

/** What is known, by topic. Topics are made of the facts on each request, so they are never out of date. */

export const libraryMigration = `
  CREATE TABLE companion_folders (
    id TEXT PRIMARY KEY,
    tenant_id TEXT NOT NULL,
    actor_id TEXT NOT NULL,
    name TEXT NOT NULL,
    FOREIGN KEY (tenant_id, actor_id) REFERENCES companion_memory ON DELETE CASCADE
  ) STRICT;
  CREATE TABLE companion_places (
    tenant_id TEXT NOT NULL,
    actor_id TEXT NOT NULL,
    topic_id TEXT NOT NULL,
    place TEXT NOT NULL,
    PRIMARY KEY (tenant_id, actor_id, topic_id),
    FOREIGN KEY (tenant_id, actor_id) REFERENCES companion_memory ON DELETE CASCADE
  ) STRICT`;

const CATEGORIES: Record<CompanionMemoryKind, MemoryLibraryItem["category"]> = {
  preference: "preference",
  goal: "work",
  context: "work",
};

const idOf = ({ workspaceId = "", topicKey, memoryKey }: DigitalCompanionMemory) =>
  createHash("sha256")
    .update(JSON.stringify([workspaceId, topicKey ?? memoryKey]))
    .digest("hex")
    .slice(0, 32);

type Known =
  | "id"
  | "category"
  | "title"
  | "body"
  | "updatedAt"
  | "factCount"
  | "sourceFactIds"
  | "stale"
  | "browseCategory";
type Topic = Pick<MemoryLibraryItem, Known> & { readonly folderId?: string };

function topicOf(id: string, facts: readonly DigitalCompanionMemory[], place?: string): Topic {
  const [first] = facts as readonly [DigitalCompanionMemory];
  const isCategory = isOneOf(place, memoryBrowseCategories);
  const newest = Math.max(...facts.map(({ updatedAt }) => Date.parse(updatedAt)));
  return {
    id,
    category: first.category ?? CATEGORIES[first.kind],
    title: first.topicTitle ?? first.summary,
    body: facts.length === 1 ? first.content : facts.map(({ content }) => `- ${content}`).join("\n"),
    updatedAt: new Date(newest).toISOString(),
    factCount: facts.length,
    sourceFactIds: facts.map((fact) => fact.id),
    stale: false,
    ...(place !== undefined && (isCategory ? { browseCategory: place } : { folderId: place })),
  };
}

function topicsOf(plane: ControlPlane, member: Member): Topic[] {
  const { tenantId, actorId } = member;
  const memories = readFacts(plane, member).map(({ memory }) => memory);
  const places = new Map(
    plane.sql.all`SELECT topic_id, place FROM companion_places
      WHERE tenant_id = ${tenantId} AND actor_id = ${actorId}`.map((row) => [
      row["topic_id"],
      row["place"] as string,
    ]),
  );
  const topics = Map.groupBy(visibleActiveMemories({ memories }, member, new Date(plane.now())), idOf);
  return [...topics].map(([id, facts]) => topicOf(id, facts, places.get(id)));
}

const foldersOf = ({ sql }: ControlPlane, { tenantId, actorId }: Member) =>
  sql.all`SELECT id, name FROM companion_folders
    WHERE tenant_id = ${tenantId} AND actor_id = ${actorId} ORDER BY rowid`.map(({ id, name }) => ({
    id,
    name,
  }));

const placeOf = ({ folderId, browseCategory, category }: Topic) => folderId ?? browseCategory ?? category;

const ORDERS = {
  updated_desc: (one: Topic, other: Topic) => Date.parse(other.updatedAt) - Date.parse(one.updatedAt),
  updated_asc: (one: Topic, other: Topic) => Date.parse(one.updatedAt) - Date.parse(other.updatedAt),
  title_asc: (one: Topic, other: Topic) => one.title.localeCompare(other.title),
};

export function readLibraryPage(
  plane: ControlPlane,
  member: Member,
  { query }: CompanionMemoryOperation<"library-page">,
) {
  const { pageSize, category, search, sort } = query;
  const found = topicsOf(plane, member).filter(({ title, body }) =>
    holdsWords(`${title}\n${body}`, search.trim()),
  );
  const shown = found
    .filter((item) => category === "all" || placeOf(item) === category)
    .toSorted(ORDERS[sort]);
  const page = Math.min(query.page, Math.max(1, Math.ceil(shown.length / pageSize)));
  const folders = foldersOf(plane, member);
  const places = [...memoryBrowseCategories, ...folders.map(({ id }) => id as string)];
  const counts = places.map((place) => [place, found.filter((item) => placeOf(item) === place).length]);
  const { version: memoryVersion, libraryVersion: version } = readHead(plane, member);
  return {
    items: shown.slice((page - 1) * pageSize, page * pageSize),
    counts: JSON.stringify(Object.fromEntries(counts)),
    total: shown.length,
    page,
    pageSize,
    version,
    memoryVersion,
    folders,
  };
}

/** The library's own version: moving a topic changes no fact. */
const changeLibrary = (plane: ControlPlane, member: Member, version: number, change: () => void) =>
  plane.transaction(() => {
    const { tenantId, actorId } = member;
    makeHead(plane, member);
    if (readHead(plane, member).libraryVersion !== version) throw new ApiError(409, "VERSION_CONFLICT");
    change();
    plane.sql.run`UPDATE companion_memory SET library_version = library_version + 1
      WHERE tenant_id = ${tenantId} AND actor_id = ${actorId}`;
    announceMemoryChange(plane, member);
    return { version: version + 1 };
  });

export const createFolder = (
  plane: ControlPlane,
  member: Member,
  { name, version }: CompanionMemoryOperation<"library-category-create">,
) =>
  changeLibrary(plane, member, version, () => {
    if (foldersOf(plane, member).some((folder) => folder.name === name))
      throw new ApiError(409, "COMPANION_MEMORY_CATEGORY_EXISTS");
    plane.sql.run`INSERT INTO companion_folders (id, tenant_id, actor_id, name)
      VALUES (${newId()}, ${member.tenantId}, ${member.actorId}, ${name})`;
  });

export const placeTopic = (
  plane: ControlPlane,
  member: Member,
  { id, browseCategory: place, version }: CompanionMemoryOperation<"library-place">,
) =>
  changeLibrary(plane, member, version, () => {
    const isKnown =
      isOneOf(place, memoryBrowseCategories) ||
      foldersOf(plane, member).some((folder) => folder.id === place);
    if (!isKnown || !topicsOf(plane, member).some((topic) => topic.id === id))
      throw new ApiError(404, "COMPANION_MEMORY_NOT_FOUND");
    plane.sql.run`INSERT OR REPLACE INTO companion_places
      VALUES (${member.tenantId}, ${member.actorId}, ${id}, ${place})`;
  });
