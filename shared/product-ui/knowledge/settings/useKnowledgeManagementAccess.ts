import { useEffect, useState } from "react";

/** Fired in the window when something has been changed that may decide on who manages the libraries. */
export const KNOWLEDGE_SETTINGS_CHANGED_EVENT = "cvn-knowledge-settings-changed";

/** Whether the member manages libraries, as the latest answer of this loader says. Undefined before its first. */
export function useKnowledgeManagementAccess(load: () => Promise<boolean>): boolean | undefined {
  const [answer, setAnswer] = useState<{ readonly from: typeof load; readonly isManager: boolean }>();
  useEffect(() => {
    let latest = 0;
    const ask = async () => {
      latest += 1;
      const asked = latest;
      const isManager = await load().catch(() => false);
      if (asked === latest) setAnswer({ from: load, isManager });
    };
    const again = () => void ask();
    again();
    addEventListener("focus", again);
    addEventListener(KNOWLEDGE_SETTINGS_CHANGED_EVENT, again);
    return () => {
      latest = 0;
      removeEventListener("focus", again);
      removeEventListener(KNOWLEDGE_SETTINGS_CHANGED_EVENT, again);
    };
  }, [load]);
  return answer?.from === load ? answer.isManager : undefined;
}
