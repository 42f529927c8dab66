/** All that calls need, in one piece that loads after the log-in. */
export { createCallEngine } from "#call-engine";
export { default as QEPCallKit } from "./screens/CallKit.vue";
export { CallService } from "./service/call-service.ts";
