/** A small image as an address that holds it whole. */
declare module "*.svg?inline" {
  const address: string;
  export default address;
}

/** A file that is shipped beside the page, as its URL. */
declare module "*?url" {
  const url: string;
  export default url;
}
