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

/** Of an agent that the user may know only as a member of the squad. */
export const squadMemberAvatarUrl = (workspaceId: string, squadId: string, workerId: string): string =>
  `cvn-file://squad-member-avatar/${[workspaceId, squadId, workerId].map(encodeURIComponent).join("/")}`;

/** A link to this saves the file. */
export const downloadContentUrl = (workspaceId: string, fileId: string, name: string): string =>
  attachmentContentUrl(workspaceId, { id: fileId, fileName: name });

export interface StoredFileReference {
  readonly id: string;
  readonly fileName: string;
  /** The comment through which the file is reached. */
  readonly commentId?: string | undefined;
}

function namedFileUrl(host: string, workspaceId: string, { id, fileName }: StoredFileReference): string {
  const [workspace, file, name] = [workspaceId, id, fileName].map(encodeURIComponent);
  return `cvn-file://${host}/${workspace}/${file}?name=${name}`;
}

/** A click on a link to it saves the file; the inline form is for images and players. */
export const attachmentContentUrl = (
  workspaceId: string,
  file: StoredFileReference,
  inline = false,
): string =>
  namedFileUrl("content", workspaceId, file) +
  (inline ? "&inline=1" : "") +
  (file.commentId ? `&commentId=${encodeURIComponent(file.commentId)}` : "");

/** An HTML file as a sandboxed page. */
export const attachmentWebPreviewUrl = (workspaceId: string, file: StoredFileReference): string =>
  namedFileUrl("web-preview", workspaceId, file);
