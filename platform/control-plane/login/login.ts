import { loginOperations } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import { isIdentifier } from "@corvane/client-sdk/values.ts";
import { controlPlaneModule } from "../module.ts";
import { line, readBody } from "../readBody.ts";
import { accountMigration } from "./accounts.ts";
import { callerOf, endLoginSession, refreshLoginSession, sessionMigration } from "./sessions.ts";

const { refreshSessionV1, logoutV1, bindDesktopSessionV2 } = loginOperations;

export const login = controlPlaneModule({
  name: "login",
  operations: { refreshSessionV1, logoutV1, bindDesktopSessionV2 },
  migrations: [accountMigration, sessionMigration],
  authenticate: (plane) => (token) => callerOf(plane, token),
  handlers: (plane) => ({
    bindDesktopSessionV2: () => undefined,
    refreshSessionV1: (_visitor, body) =>
      refreshLoginSession(plane, readBody(body, { secret: line(200) }).secret),
    logoutV1: (caller, body) => {
      const { sessionId } = readBody(body, { sessionId: isIdentifier });
      if (sessionId === caller.sessionId) endLoginSession(plane, sessionId);
    },
  }),
});
