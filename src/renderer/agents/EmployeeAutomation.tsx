import { routePath } from "@corvane/client-sdk/navigation/routes.ts";
import { useCallback } from "react";
import { EmbeddedPage } from "../routes/TabPage.tsx";
import { useNavigation } from "../shell/context.ts";

interface EmployeeAutomationProps {
  readonly automationId: string;
  readonly onLeave: () => void;
}

/** An automation's page inside that of the employee who does its work. */
export function EmployeeAutomation({ automationId, onLeave }: EmployeeAutomationProps) {
  const { navigate } = useNavigation();
  const onNavigate = useCallback(
    (href: string) => {
      onLeave();
      // It has been deleted, and the employee's page lists the others.
      if (routePath(href) !== "/autopilots") void navigate(href);
    },
    [onLeave, navigate],
  );
  return <EmbeddedPage bare route={`/autopilots/${automationId}`} onNavigate={onNavigate} />;
}
