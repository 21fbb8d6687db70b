/** Bytes go and come below this path of the control plane's own address, whatever a grant says. */
const grantedBelow =
  (path: string) =>
  (baseUrl: string, uri: string): string | undefined => {
    const url = URL.parse(uri, baseUrl);
    return url?.origin === new URL(baseUrl).origin && url.pathname.startsWith(path) ? url.href : undefined;
  };

export const resolveUploadUrl = grantedBelow("/v1/files/uploads/");
export const resolvePreviewContentUrl = grantedBelow("/v1/files/downloads/");

const contentUrl = (workspaceId: string, fileId: string) =>
  `cvn-file://content/${encodeURIComponent(workspaceId)}/${encodeURIComponent(fileId)}`;

/** The URL from which a page loads a stored file of the workspace, such as an avatar. */
export const inlineContentUrl = (workspaceId: string, objectId: string): string =>
  `${contentUrl(workspaceId, objectId)}?inline=1`;

/** A link to this saves the file. */
export const downloadContentUrl = (workspaceId: string, fileId: string, name: string): string =>
  `${contentUrl(workspaceId, fileId)}?name=${encodeURIComponent(name)}`;
