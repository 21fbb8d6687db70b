export const HOST_PROGRAM_VERSION = "0.1.0";
