/*
 * Puts a fresh detection in front of every start of the host program. launch takes any ready copy,
 * the override included, if the caller names exactly that path. The machine-identity and hand-off
 * calls accept only bundled trust and run through runPrivateCommand with their own limits and
 * error codes. Machine-identity calls share a queue, while launches and hand-off checks may
 * overlap.
 */
import type { Socket } from "node:net";
import {
  HANDOFF_PEER_COMMAND,
  handoffPeerResponse,
  MACHINE_IDENTITY_COMMAND,
} from "@corvane/client-sdk/hostProgram/commandProtocol.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import type { CliDetection } from "../../../main/hostProgram/hostPort.ts";
import { createSerialQueue } from "../../../shared/async/serialQueue.ts";
import { isDirectRegularFile } from "../../processes/programs.ts";
import { readBundledManifest } from "../manifest.ts";
import { detectHostCli, type DetectionOptions } from "./detection.ts";
import { launchCli, type CliLaunchRequest, type LaunchedCli } from "./launch.ts";
import { runPrivateCommand } from "./privateCommand.ts";

const MAX_MACHINE_IDENTITY_REQUEST_BYTES = 96 * 1024;

/**
 * This is sent to the program as JSON with the caller trust added. Which optional fields belong to
 * which operation is not checked here.
 */
export interface NativeMachineIdentityRequest {
  readonly schemaVersion: 1;
  readonly operation: "probe" | "loadOrCreate" | "sign";
  readonly platform: "macos" | "windows";
  readonly machineInstallationId?: string;
  readonly scopeKey?: string;
  readonly keyReference?: string;
  readonly payload?: string;
}

export interface RuntimeHandoffPeer {
  readonly connection: Socket;
  readonly claimedPid: number;
  readonly platform: "darwin" | "win32";
}

/** The one place that decides which copy of the host program runs. */
export class VerifiedDesktopHostCliPort {
  readonly #options: DetectionOptions;
  /**
   * The queue belongs to the instance, so two "loadOrCreate" calls through the same port do not
   * run side by side.
   */
  readonly #machineIdentityCalls = createSerialQueue();

  constructor(options: DetectionOptions) {
    this.#options = options;
  }

  /**
   * Each call searches again and may start a copy to read its version, so it costs at least a
   * process start when a copy exists.
   */
  detect(): Promise<CliDetection> {
    return detectHostCli(this.#options);
  }

  async launch(request: CliLaunchRequest): Promise<LaunchedCli> {
    const detection = await this.detect();
    // The paths are compared as plain strings: callers should pass on the path from a detection
    // result, since another spelling of the same file is refused.
    if (detection.kind !== "ready" || detection.executable !== request.executable) {
      throw new Error("WORKBENCH_CLI_UNVERIFIED");
    }
    return launchCli(request);
  }

  /** The caller validates the reply, whose keys depend on the operation. */
  executeNativeMachineIdentity(request: NativeMachineIdentityRequest): Promise<unknown> {
    return this.#machineIdentityCalls(async () => {
      const manifest = await readBundledManifest(this.#options.bundledManifestPath);
      // A valid manifest names the backend of its own platform.
      const platform = request.platform === "macos" ? "darwin" : "win32";
      // A manifest that could not be read has no platform either, so it ends in the same error.
      if (manifest?.platform !== platform || !manifest.nativeMachineIdentity) {
        throw new Error("RUNTIME_IDENTITY_NATIVE_KEY_BRIDGE_UNAVAILABLE");
      }
      const executable = await this.#requireBundled("RUNTIME_IDENTITY_NATIVE_KEY_BRIDGE_UNVERIFIED");
      // callerTrust is spread in last, so a value supplied with the request is overwritten by the
      // manifest's.
      const input = JSON.stringify({ ...request, callerTrust: manifest.nativeMachineIdentity.callerTrust });
      // The limit applies to the final JSON in UTF-8 bytes, caller trust included: "é" counts as 2
      // although its string length is 1.
      if (Buffer.byteLength(input) > MAX_MACHINE_IDENTITY_REQUEST_BYTES) {
        throw new Error("RUNTIME_IDENTITY_NATIVE_KEY_REQUEST_INVALID");
      }
      // The timeout starts with the process, so time spent waiting in the queue does not count
      // against it.
      return runPrivateCommand(executable, this.#options.platform, {
        arguments: [MACHINE_IDENTITY_COMMAND],
        input,
        timeoutMs: 15_000,
        maxOutputBytes: 16 * 1024,
        codes: {
          timeout: "RUNTIME_IDENTITY_NATIVE_KEY_BRIDGE_TIMEOUT",
          invalid: "RUNTIME_IDENTITY_NATIVE_KEY_RESPONSE_INVALID",
          failed: "RUNTIME_IDENTITY_NATIVE_KEY_BRIDGE_FAILED",
        },
      });
    });
  }

  /**
   * The program receives the connection itself as standard input and the claimed process id as an
   * argument. The method resolves without a value when the peer is accepted and throws otherwise.
   */
  async verifyRuntimeHandoffPeer({ connection, claimedPid, platform }: RuntimeHandoffPeer): Promise<void> {
    const invalid = "DESKTOP_RUNTIME_HANDOFF_PEER_RESPONSE_INVALID";
    const executable = await this.#requireBundled("DESKTOP_RUNTIME_HANDOFF_PEER_VERIFIER_UNVERIFIED");
    const reply = await runPrivateCommand(executable, this.#options.platform, {
      arguments: [HANDOFF_PEER_COMMAND, String(claimedPid)],
      input: connection,
      timeoutMs: 10_000,
      maxOutputBytes: 8192,
      codes: {
        timeout: "DESKTOP_RUNTIME_HANDOFF_PEER_VERIFICATION_TIMEOUT",
        invalid,
        failed: "DESKTOP_RUNTIME_HANDOFF_PEER_VERIFICATION_FAILED",
      },
    });
    const peer = parse(handoffPeerResponse, reply, invalid);
    // A well-formed reply is not enough: for a claim of 7 on "darwin" it must name process 7 and
    // "macos". A mismatch gives the same code as a malformed reply.
    if (peer.peerPid !== claimedPid || peer.platform !== (platform === "darwin" ? "macos" : "windows")) {
      throw new Error(invalid);
    }
  }

  /** A development override, or a program behind a link, never gets to see keys or credentials. */
  async #requireBundled(failureCode: string): Promise<string> {
    const detection = await this.detect();
    // A mirrored copy qualifies as well, because detection reports it with "bundled" trust. The
    // file check comes last, as only a ready result has an executable to look at.
    const isTrusted =
      detection.kind === "ready" &&
      detection.trust === "bundled" &&
      (await isDirectRegularFile(detection.executable, this.#options.platform));
    if (!isTrusted) throw new Error(failureCode);
    return detection.executable;
  }
}
