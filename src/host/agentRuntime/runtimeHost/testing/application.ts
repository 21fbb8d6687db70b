/** An application that starts the agent runtime, prints its process id and runs until it is killed. */
import { spawn } from "node:child_process";
import { ShellAgentRuntimeHost } from "../agentRuntimeHost.ts";

const host = new ShellAgentRuntimeHost({
  nodePath: process.execPath,
  runtimePath: process.argv[2] ?? "",
  cwd: process.cwd(),
  environment: {},
  processFactory(...start) {
    const runtime = spawn(...start);
    console.log(runtime.pid);
    return runtime;
  },
});
await host.start();
setInterval(() => undefined, 1000);
