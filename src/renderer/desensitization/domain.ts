import { pageDomain } from "../routes/pageDomain.ts";
import { DesensitizationProvider } from "./DesensitizationProvider.tsx";

export const desensitizationDomain = pageDomain({
  slots: {
    railTools: async () => (await import("./FileJobsButton.tsx")).FileJobsButton,
    services: async () => (await import("./RemoteChanges.ts")).RemoteChanges,
  },
  provider: DesensitizationProvider,
});
