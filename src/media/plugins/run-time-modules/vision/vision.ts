/*
 * Makes the registry and its task types global when the script loads.
 */
import { VisionTaskRegistry, VisionTaskType } from "./vision-task-registry.ts";

Object.assign(globalThis, { VisionTaskRegistry, VisionTaskType });
