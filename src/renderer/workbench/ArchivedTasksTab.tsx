/*
 * Renders the archived tasks with the result of useWorkbenchActions as props.
 */
import { ArchivedTasks } from "@corvane/product-ui/workbench/tasks/ArchivedTasks.tsx";
import { useWorkbenchActions } from "./actions/workbenchActions.ts";

export const ArchivedTasksTab = () => <ArchivedTasks {...useWorkbenchActions()} />;
