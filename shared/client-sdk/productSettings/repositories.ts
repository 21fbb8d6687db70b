import { hasControlCharacter, textOf } from "../validation/values.ts";

export const REPOSITORY_HOSTS = { GITHUB: "github.com", GITLAB: "gitlab.com" } as const;
export const repositoryProviders = ["GITHUB", "GITLAB"] as const;

export const isRepositorySegment = textOf(/^[A-Za-z0-9][A-Za-z0-9._-]{0,99}$/);

export interface RepositoryLocation {
  readonly provider: (typeof repositoryProviders)[number];
  readonly host: string;
  readonly owner: string;
  readonly name: string;
}

export interface RepositoryRecord extends RepositoryLocation {
  readonly id: string;
  readonly allowedAt: string;
}

export interface WorkspaceRepository extends RepositoryRecord {
  readonly url: string;
}

export const repositoryUrl = ({ host, owner, name }: RepositoryLocation): string =>
  `https://${host}/${owner}/${name}`;

/** Undefined for anything but the plain HTTPS address of one repository on a supported host. */
export function parseRepositoryUrl(input: string): RepositoryLocation | undefined {
  const text = input.trim();
  if (text.length > 2048 || hasControlCharacter(text)) return undefined;
  const url = URL.parse(text.replace(/\.git$/, ""));
  if (url?.protocol !== "https:" || url.username || url.password || url.port || url.search || url.hash) {
    return undefined;
  }
  const provider = repositoryProviders.find((each) => REPOSITORY_HOSTS[each] === url.hostname);
  const [owner, name, ...rest] = url.pathname.replace(/^\/|\/$/g, "").split("/");
  if (!provider || !isRepositorySegment(owner) || !isRepositorySegment(name) || rest.length > 0) {
    return undefined;
  }
  return { provider, host: url.hostname, owner, name };
}
