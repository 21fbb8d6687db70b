/**
 * The services behind the request table, one key each. A key that start-up has not filled fails only
 * the channels that need it.
 */
export interface DesktopShellDependencies {}
