/*
 * Tells the objects of a scene graph apart by the class names they report. Guards made by
 * `ofFamily` consult shared sets that may grow, those made by `ofClass` have a fixed list, and
 * `anyOf` joins guards into wider ones.
 */
import type {
	AbstractMesh,
	ArcRotateCamera,
	Bone,
	Camera,
	ClusteredLightContainer,
	DirectionalLight,
	FreeCamera,
	GroundMesh,
	HemisphericLight,
	InstancedMesh,
	Light,
	Mesh,
	Node,
	PointLight,
	Skeleton,
	SpotLight,
	TransformNode,
} from "korvale";
import { anyOf, ofClass } from "./class-name.ts";
import { ofFamily } from "./families.ts";
import type { OwnKind } from "./own-kinds.ts";

/**
 * Wider than `isMesh`: lines, instances and splat proxies pass here as well.
 */
export const isAbstractMesh = ofFamily<AbstractMesh>("mesh");
/**
 * Names are compared exactly, so subclasses that should count must be listed. A LineMesh is not
 * among them.
 */
export const isMesh = ofClass<Mesh>("Mesh", "GroundMesh", "GaussianSplattingMesh", "GaussianSplattingMeshBase");
export const isInstancedMesh = ofClass<InstancedMesh>("InstancedMesh");
export const isGroundMesh = ofClass<GroundMesh>("GroundMesh");

export const isGaussianSplattingMesh = ofClass<Mesh>("GaussianSplattingMesh");
export const isGaussianSplattingPartProxyMesh = ofClass<AbstractMesh>("GaussianSplattingPartProxyMesh");
export const isAnyGaussianSplattingMesh = anyOf<AbstractMesh>(isGaussianSplattingMesh, isGaussianSplattingPartProxyMesh);

// Code that walks meshes passes over collision meshes, which belong to the mesh that they serve.
export const isCollisionMesh = ofClass<OwnKind<"CollisionMesh", Mesh>>("CollisionMesh");
/**
 * The instance check comes first because it lets `sourceMesh` be read; an absent source gives
 * false.
 */
export const isCollisionInstancedMesh = (value: unknown): value is InstancedMesh =>
	isInstancedMesh(value) && isCollisionMesh(value.sourceMesh);

export const isBone = ofClass<Bone>("Bone");
export const isSkeleton = ofClass<Skeleton>("Skeleton");

/**
 * Takes the plain class alone: a SoundNode fails here but passes `isAnyTransformNode`.
 */
export const isTransformNode = ofClass<TransformNode>("TransformNode");
export const isAnyTransformNode = ofFamily<TransformNode>("transformNode");

export const isCamera = ofFamily<Camera>("camera");
export const isEditorCamera = ofClass<OwnKind<"EditorCamera", FreeCamera>>("EditorCamera");
/**
 * An EditorCamera doesn't pass, although its fallback type is FreeCamera.
 */
export const isFreeCamera = ofClass<FreeCamera>("FreeCamera", "UniversalCamera");
export const isArcRotateCamera = ofClass<ArcRotateCamera>("ArcRotateCamera");

export const isPointLight = ofClass<PointLight>("PointLight");
export const isDirectionalLight = ofClass<DirectionalLight>("DirectionalLight");
export const isSpotLight = ofClass<SpotLight>("SpotLight");
export const isHemisphericLight = ofClass<HemisphericLight>("HemisphericLight");
export const isLight = ofFamily<Light>("light");
/** Neither a light nor a node for the editor: the graph shows the lights inside. */
export const isClusteredLightContainer = ofClass<ClusteredLightContainer>("ClusteredLightContainer");

/**
 * Class names added to a family count as nodes without a change here. Bones, skeletons and
 * collision meshes don't.
 */
export const isNode = anyOf<Node>(isAbstractMesh, isAnyTransformNode, isLight, isCamera);
