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

/** A module that is bundled by itself, for a worker or worklet. */
declare module "*?worker&url" {
  const url: string;
  export default url;
}
