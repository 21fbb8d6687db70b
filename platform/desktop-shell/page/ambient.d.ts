/** The build takes style sheets in as text. */
declare module "*.css" {
  const text: string;
  export default text;
}

/** The shell's interface names the system as the host does; scripts in pages have no use for it. */
declare namespace NodeJS {
  type Platform = string;
}
