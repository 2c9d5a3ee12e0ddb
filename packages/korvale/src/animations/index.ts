export * from "./animatable.ts";
export * from "./animation.ts";
export * from "./animationGroup.ts";
export * from "./animatorAvatar.ts";
export * from "./easing.ts";
