/** A small image as an address that holds it whole. */
declare module "*.svg?inline" {
  const address: string;
  export default address;
}
