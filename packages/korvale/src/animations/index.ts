export * from "./animatable.ts";
export * from "./animation.ts";
export * from "./animationGroup.ts";
export * from "./animatorAvatar.ts";
export {
	BackEase,
	BounceEase,
	CircleEase,
	CubicEase,
	EasingFunction,
	ElasticEase,
	ExponentialEase,
	QuadraticEase,
	SineEase,
} from "./easing.ts";
export { ShareAnimationKeys } from "./sharedKeys.ts";
