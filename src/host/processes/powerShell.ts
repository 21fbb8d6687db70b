/** A text as a PowerShell literal; it takes the typographic quotes for straight ones. */
export const powerShellLiteral = (text: string): string => `'${text.replace(/['\u2018-\u201b]/g, "$&$&")}'`;
