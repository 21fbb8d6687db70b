// Loaded before anything else, and written so that any version of Node can read it.
const OLDEST = 18;

if (Number.parseInt(process.versions.node, 10) < OLDEST) {
  console.error("Node.js " + OLDEST + " or newer is needed; this is " + process.version + ".");
  process.exit(1);
}
