/*
 * Gives a delivered file an id in the cloud workspace. It first asks the control plane to register
 * the file where it lies in the sandbox, and sends the bytes from memory only if that is refused
 * for the file's size. The identity is fetched anew around the steps, so that a change of login
 * during a long transfer is noticed.
 */
import { MAX_REGISTERED_FILE_BYTES } from "@corvane/client-sdk/cloud/sandbox.ts";
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { isUuidShaped } from "@corvane/client-sdk/validation/values.ts";
import { chatFileSteps, uploadFile } from "../../../main/files/upload.ts";
import { readRecord } from "../sandboxApi.ts";
import type { RegisterFile } from "./delivery.ts";
import type { LeaseAccess } from "./leaseAccess.ts";

const PREFIX = "WORKBENCH_CLOUD_ATTACHMENT";
const COMMIT_FAILED = `${PREFIX}_COMMIT_FAILED`;

/** Registers a delivered file through its lease, or uploads one that is too large for that. */
export const fileRegistration =
  (
    { holder, lease, sessionId }: LeaseAccess,
    client: ControlPlaneClient,
    ensureReady: () => Promise<void>,
  ): RegisterFile =>
  async (file, signal, verifyOriginal) => {
    const { api } = holder;
    const { path, mediaType, sha256 } = file;
    const size = file.bytes.length;
    // Checks for an abort first, then asks the holder, so that no step begins with an identity
    // kept from before.
    const currentIdentity = () => (signal.throwIfAborted(), holder.identity());
    const registration = { sessionId, path, mediaType, size, sha256 };
    const response = await api.registerAttachment(
      await currentIdentity(),
      lease.leaseId,
      registration,
      signal,
    );
    const { id, sha256: registered } = await readRecord(response);
    const { tenantId, workspaceId, accessToken: bearer } = await currentIdentity();
    if (response.ok) {
      // The digest in the answer must be the one that was sent; otherwise the id would stand for
      // other content.
      if (!isUuidShaped(id) || registered !== sha256) throw new Error(`${PREFIX}_COMMIT_INVALID`);
      return id;
    }
    const { status } = response;
    if ([401, 403, 410].includes(status)) throw new Error(`${PREFIX}_ACCESS_DENIED`);
    // Older sandbox managers report a large file like any other failure to read it.
    if (status !== 413 && !(status === 422 && size > MAX_REGISTERED_FILE_BYTES))
      throw new Error(COMMIT_FAILED);
    // The order matters: verifying downloads the file through the lease, which must therefore be
    // renewed first if its last renewal isn't recent.
    await ensureReady();
    await verifyOriginal();
    const { authorize, commit } = chatFileSteps(client, { tenantId, workspaceId, bearer });
    const codes = { uriInvalid: COMMIT_FAILED, uploadFailed: COMMIT_FAILED };
    // Before the commit, the identity is asked for once more and its value dropped. What counts is
    // that an abort or a failure to get one stops the file from being committed.
    const uploaded = await uploadFile(
      { baseUrl: api.baseUrl.origin, fetchImpl: api.fetch, codes },
      file,
      { authorize, commit: async (...values) => (await currentIdentity(), commit(...values)) },
      { signal, committing: () => undefined },
    );
    return uploaded.id;
  };
