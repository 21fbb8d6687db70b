import { desensitizationRequests } from "../../shared/desensitization/requests.ts";
import { bridgeExtension, requestMethods } from "../extension.ts";

export const desensitizationBridge = bridgeExtension("productSettings", ({ frame }) => {
  const { invokeFileBatch: _forTheFrameOnly, ...methods } = requestMethods(
    frame.invoke,
    desensitizationRequests,
  );
  return { desensitization: Object.freeze(methods) };
});
