/*
 * Lists, adds and removes the repositories that a workspace allows. Any member who may use the
 * workspace can list them, while changes go through the management scope. Records from the control
 * plane are checked one by one and get their address computed here.
 */
import {
  isRepositorySegment,
  parseRepositoryUrl,
  REPOSITORY_HOSTS,
  repositoryProviders,
  repositoryUrl,
  type WorkspaceRepository,
} from "@corvane/client-sdk/productSettings/repositories.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { matching, timestamp, uuid } from "@corvane/client-sdk/validation/schemas.ts";
import * as z from "zod/mini";
import type { ProductSettingsCore } from "./core.ts";

const RESPONSE_INVALID = "DESKTOP_REPOSITORY_RESPONSE_INVALID";

/**
 * The host is put in lower case before it is compared, so "GitHub.com" passes for the provider
 * whose host is "github.com", but not for another one.
 */
const repositorySchema = z.lazy(() =>
  z
    .strictObject({
      id: uuid,
      provider: z.enum(repositoryProviders),
      host: z.string().check(z.toLowerCase()),
      owner: matching(isRepositorySegment),
      name: matching(isRepositorySegment),
      allowedAt: timestamp,
    })
    .check(z.refine(({ provider, host }) => REPOSITORY_HOSTS[provider] === host)),
);

export function parseWorkspaceRepository(value: unknown): WorkspaceRepository {
  const repository = parse(repositorySchema, value, RESPONSE_INVALID);
  // The address is built from the checked parts. An answer that brought its own `url` would be
  // refused as having an unknown key.
  return { ...repository, url: repositoryUrl(repository) };
}

const byLocation = (a: WorkspaceRepository, b: WorkspaceRepository) =>
  a.host.localeCompare(b.host) || a.owner.localeCompare(b.owner) || a.name.localeCompare(b.name);

export const repositories = ({ client, authorize, managementScope }: ProductSettingsCore) => ({
  async listRepositories(workspaceId: string): Promise<readonly WorkspaceRepository[]> {
    const listed: unknown = await client.listWorkspaceRepositoriesV1(
      workspaceId,
      await authorize(workspaceId),
    );
    if (!Array.isArray(listed)) throw new Error(RESPONSE_INVALID);
    // One bad record throws and so refuses the whole list.
    return listed.map(parseWorkspaceRepository).toSorted(byLocation);
  },

  async addRepository(workspaceId: string, input: string): Promise<WorkspaceRepository> {
    // The address is checked before the role, so a malformed one is reported as such even to a
    // plain member.
    const location = parseRepositoryUrl(input);
    if (!location) throw new Error("DESKTOP_REPOSITORY_URL_INVALID");
    const { bearer } = await managementScope(workspaceId);
    const url = repositoryUrl(location);
    return parseWorkspaceRepository(await client.addWorkspaceRepositoryV1(workspaceId, { url }, bearer));
  },

  async removeRepository(workspaceId: string, repositoryId: string): Promise<void> {
    parse(uuid, repositoryId, "DESKTOP_REPOSITORY_ID_INVALID");
    const { bearer } = await managementScope(workspaceId);
    await client.removeWorkspaceRepositoryV1(workspaceId, repositoryId, bearer);
  },
});
