import type { ErrorTable } from "../../data/errorMessage.ts";

export const unifiedTodoErrors: ErrorTable = { fallback: "settings.unifiedTodos.noticeFailed" };
