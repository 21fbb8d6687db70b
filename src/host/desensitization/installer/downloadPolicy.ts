/** Without an origin, any HTTPS address will do. */
export interface DesensitizationDownloadPolicy {
  readonly origin?: string;
  /** May also be reached without encryption. */
  readonly developmentOrigin?: string;
}

const isOutside = (url: URL, { origin, developmentOrigin }: DesensitizationDownloadPolicy) =>
  (url.protocol !== "https:" && !(url.protocol === "http:" && url.origin === developmentOrigin)) ||
  (origin !== undefined && url.origin !== origin) ||
  Boolean(url.username || url.password || url.search || url.hash);

export function requireDesensitizationDownloadUrl(
  value: string,
  policy: DesensitizationDownloadPolicy,
): void {
  const url = URL.parse(value);
  if (!url || isOutside(url, policy)) throw new Error("DESENSITIZATION_DOWNLOAD_URL_INVALID");
}

/** Everything comes from where the release manifest is. */
export function desensitizationDownloadPolicy(
  manifestUrl: string | undefined,
  variant: string,
  apiUrl: string,
): DesensitizationDownloadPolicy {
  if (!manifestUrl) return {};
  const { origin } = new URL(manifestUrl);
  const isOwnDevelopment = variant === "development" && origin === new URL(apiUrl).origin;
  const policy = { origin, ...(isOwnDevelopment && { developmentOrigin: origin }) };
  requireDesensitizationDownloadUrl(manifestUrl, policy);
  return policy;
}

/** What is on disk already came from an allowed origin, which may have changed since. */
export const withoutOrigin = ({ developmentOrigin }: DesensitizationDownloadPolicy) =>
  developmentOrigin === undefined ? {} : { developmentOrigin };
