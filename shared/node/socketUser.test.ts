/*
 * Feeds a fixed connection table in the format of Linux to the lookup, so no real sockets are
 * needed and it runs on any system.
 */
import { expect, test } from "vitest";
import { userOfConnection } from "./socketUser.ts";

test("a connection's user is that of its client, over IPv4 and IPv6, and nobody once that is closed", () => {
  const table = `  sl  local_address rem_address   st tx_queue rx_queue tr tm->when retrnsmt   uid  timeout inode
   0: 0100007F:1F90 00000000:0000 0A 00000000:00000000 00:00000000 00000000  1000        0 22921 1 0 100 0 0 10 0
   1: 0100007F:1F90 0100007F:D431 01 00000000:00000000 00:00000000 00000000  1000        0 22925 1 0 20 4 30 10 -1
   2: 0100007F:D431 0100007F:1F90 01 00000000:00000000 00:00000000 00000000 65534        0 22924 1 0 20 4 30 10 -1
   3: 0000000000000000FFFF00000100007F:D432 0000000000000000FFFF00000100007F:1F90 01 00000000:00000000 00:00000000 00000000  1001        0 22930 1 0 20 4 0 10 -1
   4: 0100007F:D434 0100007F:1F90 05 00000000:00000000 00:00000000 00000000     0        0 0 1 0
`;
  const userOf = (port: number) => userOfConnection(table, port, 0x1f90);
  // Port D431 is in two rows, and the one where it is the local end counts: 65534, not the
  // server's 1000. D433 has no row, and D434 has inode 0, so its user 0 must not be reported.
  expect([userOf(0xd431), userOf(0xd432), userOf(0xd433), userOf(0xd434)]).toEqual([
    65534,
    1001,
    undefined,
    undefined,
  ]);
});
