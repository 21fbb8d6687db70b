import type { LoginSession } from "@corvane/client-sdk/controlPlane/operations/login.ts";

/** Ann's login, good for a long time. */
export const testLoginSession = (rest: Partial<LoginSession> = {}): LoginSession => ({
  sessionId: "s1",
  actorId: "ann",
  accessToken: "cvn_clt_ann-1234567",
  refreshToken: "cvn_rft_ann-1234567",
  accessExpiresAt: "2200-01-01T00:00:00Z",
  refreshExpiresAt: "2200-02-01T00:00:00Z",
  version: 1,
  ...rest,
});
