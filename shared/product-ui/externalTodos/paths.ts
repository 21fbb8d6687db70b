/**
 * Builds a to-do's path, encoding the id so that a slash in it can't add a segment.
 */
export const externalTodoPath = (id: string): string => `/external-todos/${encodeURIComponent(id)}`;
