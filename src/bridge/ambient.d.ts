/** Written by the build: what `bridgeMembers` returns. */
declare module "bridge-members" {
  import type { ExposedMembers } from "../../platform/desktop-shell/page.ts";

  const members: ExposedMembers;
  export default members;
}
