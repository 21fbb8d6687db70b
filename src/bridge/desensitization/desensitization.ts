import { desensitizationRequests } from "../../shared/desensitization/requests.ts";
import {
  DESKTOP_DESENSITIZATION_CHANGED_CHANNEL,
  DESKTOP_DESENSITIZATION_STATUS_CHANGED_CHANNEL,
} from "../../shared/ipc/channels.ts";
import { bridgeExtension, requestMethods } from "../extension.ts";
import { listeners, signal } from "../pushes.ts";

export const desensitizationBridge = bridgeExtension("productSettings", ({ frame, subscribe }) => {
  const { invokeFileBatch: _forTheFrameOnly, ...methods } = requestMethods(
    frame.invoke,
    desensitizationRequests,
  );
  return {
    desensitization: Object.freeze({
      ...methods,
      ...listeners(subscribe, {
        onStatusChanged: signal(DESKTOP_DESENSITIZATION_STATUS_CHANGED_CHANNEL),
        onFileJobsChanged: signal(DESKTOP_DESENSITIZATION_CHANGED_CHANNEL),
      }),
    }),
  };
});
