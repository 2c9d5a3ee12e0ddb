export * from "./cameraGizmo.ts";
export { Gizmo, GizmoCoordinatesMode } from "./gizmo.ts";
export type { AxisHandle } from "./handle.ts";
export * from "./positionGizmo.ts";
export * from "./rotationGizmo.ts";
export * from "./scaleGizmo.ts";
export * from "./utilityLayer.ts";
