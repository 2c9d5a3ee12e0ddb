export * from "./color.ts";
export * from "./matrix.ts";
export * from "./plane.ts";
export * from "./quaternion.ts";
export * from "./vector2.ts";
export * from "./vector3.ts";
export * from "./vector4.ts";
export * from "./viewport.ts";
