/**
 * The services behind the request table, one key each. A key that start-up has not filled fails only the
 * channels that need it. Each domain declares its own keys beside its request rows:
 *
 *     declare module "../dependencies.ts" {
 *       interface DesktopShellDependencies {
 *         readonly notes?: Lazy<NotesService>;
 *       }
 *     }
 */
export interface DesktopShellDependencies {}
