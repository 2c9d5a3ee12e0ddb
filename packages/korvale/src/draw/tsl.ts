// The shading language of three.js (TSL), as shaders are written here. Its own types follow every value's exact kind through
// every operation, which costs the compiler seconds and the reader their patience; one loose type for all values is enough.

import {
	acos,
	alphaT,
	ambientOcclusion,
	anisotropy,
	anisotropyB,
	anisotropyT,
	atan,
	attribute,
	Break,
	bool,
	buffer,
	Continue,
	cameraFar,
	cameraNear,
	cameraPosition,
	cameraProjectionMatrix,
	cameraViewMatrix,
	cameraWorldMatrix,
	clearcoat,
	clearcoatNormalView,
	clearcoatRoughness,
	cos,
	cross,
	Discard,
	depth,
	diffuseColor,
	diffuseContribution,
	dot,
	drawIndex,
	EnvironmentBRDF,
	emissive,
	exp,
	Fn,
	faceDirection,
	float,
	frontFacing,
	fwidth,
	If,
	instanceIndex,
	int,
	interleavedGradientNoise,
	iridescence,
	iridescenceIOR,
	iridescenceThickness,
	ivec2,
	Loop,
	mat3,
	mat4,
	materialReference,
	max,
	metalness,
	min,
	mix,
	modelNormalMatrix,
	modelWorldMatrix,
	negateOnBackSide,
	normalize,
	normalLocal,
	normalView,
	normalViewGeometry,
	normalWorld,
	OnObjectUpdate,
	output,
	positionGeometry,
	positionLocal,
	positionView,
	positionViewDirection,
	positionWorld,
	pow,
	property,
	reflect,
	refract,
	renderGroup,
	roughness,
	screenCoordinate,
	screenUV,
	select,
	sheen,
	sheenRoughness,
	sin,
	smoothstep,
	specularColor,
	specularColorBlended,
	specularF90,
	sRGBTransferEOTF,
	sRGBTransferOETF,
	step,
	storage,
	tangentLocal,
	texture,
	texture3D,
	textureBicubicLevel,
	textureSize,
	uint,
	uniform,
	uniformCubeTexture,
	uniformTexture,
	uv,
	varyingProperty,
	vec2,
	vec3,
	vec4,
	vertexIndex,
} from "three/tsl";
import type { Node, NodeBuilder } from "three/webgpu";

/**
 * Plain numbers and booleans become constants in the shader.
 */
export type Operand = Value | number | boolean;

/** A value in a shader: a number, a vector, a matrix, a texture. */
export interface Value {
	/**
	 * Components can be picked under either set of names: `r` is `x`, `a` is `w`, and `rgb` reads
	 * the same three as `xyz`.
	 */
	x: Value;
	y: Value;
	z: Value;
	w: Value;
	r: Value;
	g: Value;
	b: Value;
	a: Value;
	xy: Value;
	xz: Value;
	yz: Value;
	zw: Value;
	xyz: Value;
	rgb: Value;
	add(...other: Operand[]): Value;
	sub(...other: Operand[]): Value;
	mul(...other: Operand[]): Value;
	div(...other: Operand[]): Value;
	mod(other: Operand): Value;
	/**
	 * Writes at the place in the shader where it is called, so the target has to be a variable,
	 * such as `toVar` or `property` gives, not the result of a calculation.
	 */
	assign(other: Operand): Value;
	addAssign(other: Operand): Value;
	subAssign(other: Operand): Value;
	mulAssign(other: Operand): Value;
	divAssign(other: Operand): Value;
	equal(other: Operand): Value;
	notEqual(other: Operand): Value;
	lessThan(other: Operand): Value;
	lessThanEqual(other: Operand): Value;
	greaterThan(other: Operand): Value;
	greaterThanEqual(other: Operand): Value;
	and(...other: Operand[]): Value;
	or(...other: Operand[]): Value;
	not(): Value;
	/**
	 * Called on the condition. In the transmission shader, a `blur` of 0.7 is greater than 0.5 and
	 * takes the first operand, one of 0.3 the second.
	 */
	select(yes: Operand, no: Operand): Value;
	dot(other: Operand): Value;
	cross(other: Operand): Value;
	normalize(): Value;
	length(): Value;
	negate(): Value;
	oneMinus(): Value;
	reciprocal(): Value;
	abs(): Value;
	sign(): Value;
	floor(): Value;
	fract(): Value;
	sqrt(): Value;
	inverseSqrt(): Value;
	exp(): Value;
	exp2(): Value;
	log(): Value;
	log2(): Value;
	sin(): Value;
	cos(): Value;
	acos(): Value;
	pow(other: Operand): Value;
	pow2(): Value;
	min(other: Operand): Value;
	max(other: Operand): Value;
	/**
	 * The limits are 0 and 1 if left out, which is the same as `saturate`.
	 */
	clamp(low?: Operand, high?: Operand): Value;
	saturate(): Value;
	/**
	 * Called on the share, unlike the function `mix(a, b, share)`: a value of 0.25 with `mix(8,
	 * 16)` gives 10.
	 */
	mix(a: Operand, b: Operand): Value;
	reflect(normal: Operand): Value;
	/**
	 * Differences between neighbouring pixels, which only fragment shaders have.
	 */
	dFdx(): Value;
	dFdy(): Value;
	/**
	 * Gives a unit vector. The matrix's translation plays no part.
	 */
	transformDirection(matrix: Value): Value;
	element(index: Operand): Value;
	/**
	 * Takes coordinates from 0 to 1 and filters; `load` takes whole texels and doesn't.
	 */
	sample(at: Value): Value;
	load(at: Value): Value;
	/**
	 * Reads exactly this mip level, whereas `bias` shifts the one that the hardware picks and
	 * `grad` lets it pick by the given derivatives.
	 */
	level(level: Operand): Value;
	bias(bias: Operand): Value;
	grad(x: Value, y: Value): Value;
	/**
	 * Calculates the value once, where this is called, and stores it. What is used several times
	 * needs no second calculation then, and it can be assigned to. `toConst` stores it too, but
	 * for reading only.
	 */
	toVar(name?: string): Value;
	toConst(name?: string): Value;
	toStack(): Value;
	/**
	 * Calculated for each vertex and interpolated for the fragments, unless
	 * `setInterpolation("flat")` turns that off.
	 */
	toVarying(name?: string): Value;
	setInterpolation(type: "flat"): Value;
	/**
	 * With `renderGroup`, a uniform is shared by the objects of a render instead of being kept for
	 * each of them.
	 */
	setGroup(group: Value): Value;
	/**
	 * `read` runs once for each render, and what it returns becomes the uniform's value.
	 */
	onRenderUpdate(read: () => unknown): Value;
	discard(): Value;
	context(context: object): Value;
	/** Lets vertex and fragment shaders read any element of a storage buffer, also on WebGL. */
	setPBO(isOn: boolean): Value;
	/** A compute shader that runs once for each element of its buffers. */
	computeKernel(): Value;
	/** Of uniforms and textures: what is bound at present. */
	value: unknown;
}

/**
 * Neither the number nor the kinds of the parts are checked here; a wrong one shows only when the
 * shader is built. Vectors can be put together from smaller ones, as in `vec4(exit, 1)`, and a
 * single number fills all components: `vec3(2.2)` is 2.2 three times.
 */
type Make = (...parts: (Operand | Value)[]) => Value;

interface Branch {
	ElseIf(condition: Value, run: () => void): Branch;
	Else(run: () => void): void;
}

/**
 * `end` is left out: from 0 to 4, the index is 0, 1, 2 and 3.
 */
interface LoopRange {
	start: Operand;
	end: Operand;
	type: "int";
}

interface Tsl {
	float: Make;
	int: Make;
	uint: Make;
	bool: Make;
	vec2: Make;
	vec3: Make;
	vec4: Make;
	ivec2: Make;
	mat3: Make;
	mat4: Make;
	mix: Make;
	min: Make;
	max: Make;
	dot: Make;
	cross: Make;
	normalize: Make;
	/**
	 * From 0 to 1 between the first two operands, for the third: `smoothstep(2, 4, 3)` is 0.5.
	 * `step(edge, x)` jumps to 1 where `x` reaches the edge.
	 */
	smoothstep: Make;
	step: Make;
	pow: Make;
	exp: Make;
	sin: Make;
	cos: Make;
	atan: Make;
	acos: Make;
	/**
	 * Gives a zero vector where total reflection lets nothing through.
	 */
	refract: Make;
	/**
	 * From linear to sRGB; `sRGBTransferEOTF` goes the other way.
	 */
	sRGBTransferOETF: Make;
	sRGBTransferEOTF: Make;
	reflect: Make;
	fwidth: Make;
	interleavedGradientNoise: Make;
	negateOnBackSide: Make;
	select: Make;
	attribute(name: string, type: string): Value;
	buffer(data: Float32Array, type: string, count: number): Value;
	/** A storage buffer, which compute shaders write. */
	storage(list: object, type: string, count: number): Value;
	/**
	 * An object is kept, not copied, so changing it in place changes the uniform, as the
	 * transmission shader does with its clear colour.
	 */
	uniform(value: number | object, type: string): Value;
	renderGroup: Value;
	uniformTexture(texture: object): Value;
	uniformCubeTexture(texture: object): Value;
	texture(texture: object, at?: Value): Value;
	texture3D(texture: object, at?: Value): Value;
	/** The share of the environment's light that a surface reflects. */
	EnvironmentBRDF(surface: { dotNV: Value; specularColor: Value; specularF90: Value; roughness: Value }): Value;
	/** Smoothly, also where a pixel of the texture covers many of the screen's. */
	textureBicubicLevel(texture: Value, level: Operand): Value;
	/**
	 * In whole texels. The transmission shader turns them into floats with `vec2` before `log2`: a
	 * width of 1024 gives 10, and with a roughness of 0.3 mip level 3.
	 */
	textureSize(texture: Value, level: Operand): Value;
	screenUV: Value;
	uv(): Value;
	/**
	 * Both callbacks run while the shader is built, and each records its statements; the condition
	 * decides only on the GPU. What is known at build time, such as `isFlipY()`, can use a plain
	 * JavaScript condition and leaves no branch in the shader.
	 */
	If(condition: Value, run: () => void): Branch;
	Loop(range: LoopRange, run: (loop: { i: Value }) => void): void;
	/**
	 * The second range runs inside the first, with its index as `j`.
	 */
	Loop(outer: LoopRange, inner: LoopRange, run: (loop: { i: Value; j: Value }) => void): void;
	/**
	 * The loop's body is a callback, where JavaScript's own `break` and `continue` can't be used.
	 */
	Break(): void;
	Continue(): void;
	Discard(condition?: Value): void;
	/**
	 * `run` describes the function while the shader is built and gets its inputs as one array.
	 * With a layout, which names the inputs and types, it becomes a function of its own in the
	 * shader.
	 */
	Fn(run: (inputs: Value[], builder: NodeBuilder) => Value | undefined, layout?: unknown): (...inputs: (Operand | Value)[]) => Value;
	OnObjectUpdate(update: (frame: { object: unknown; material: unknown; renderer: unknown; scene: unknown }) => void): void;
	/**
	 * A variable known by its name throughout one shader stage: what one part of the shader
	 * assigns, another can read later. `varyingProperty` carries it from the vertex to the
	 * fragment shader.
	 */
	property(type: string, name: string, missing?: Value): Value;
	varyingProperty(type: string, name: string): Value;
	/**
	 * Read from the material being drawn.
	 */
	materialReference(name: string, type: string): Value;

	/**
	 * Starts as `positionGeometry`, the plain attribute, and takes in changes such as skinning and
	 * instancing.
	 */
	positionLocal: Value;
	positionGeometry: Value;
	/**
	 * The camera is at the origin, so its length is the distance from the camera: at 4 units, the
	 * transmission shader's share of 0.25 goes 1 unit into the surface.
	 */
	positionView: Value;
	positionWorld: Value;
	/**
	 * A unit vector from the surface towards the camera.
	 */
	positionViewDirection: Value;
	normalLocal: Value;
	normalView: Value;
	normalWorld: Value;
	/**
	 * Without the material's normal map, which `normalView` includes.
	 */
	normalViewGeometry: Value;
	clearcoatNormalView: Value;
	tangentLocal: Value;
	cameraPosition: Value;
	/**
	 * From world to view space; `cameraWorldMatrix` is its inverse.
	 */
	cameraViewMatrix: Value;
	cameraWorldMatrix: Value;
	cameraProjectionMatrix: Value;
	cameraNear: Value;
	cameraFar: Value;
	modelWorldMatrix: Value;
	modelNormalMatrix: Value;
	/** The colour that a surface's fragment shader gives. */
	output: Value;
	/**
	 * In pixels, whereas `screenUV` goes from 0 to 1.
	 */
	screenCoordinate: Value;
	vertexIndex: Value;
	instanceIndex: Value;
	drawIndex: Value;
	depth: Value;
	frontFacing: Value;
	/**
	 * 1 on front faces, -1 on back faces.
	 */
	faceDirection: Value;
	diffuseColor: Value;
	diffuseContribution: Value;
	specularColor: Value;
	specularColorBlended: Value;
	specularF90: Value;
	roughness: Value;
	metalness: Value;
	sheen: Value;
	sheenRoughness: Value;
	iridescence: Value;
	iridescenceIOR: Value;
	iridescenceThickness: Value;
	clearcoat: Value;
	clearcoatRoughness: Value;
	emissive: Value;
	ambientOcclusion: Value;
	alphaT: Value;
	anisotropy: Value;
	anisotropyT: Value;
	anisotropyB: Value;
}

/** The same functions and values, under the loose type. Named one by one: games load no others. */
export const tsl = {
	float,
	int,
	uint,
	bool,
	vec2,
	vec3,
	vec4,
	ivec2,
	mat3,
	mat4,
	mix,
	min,
	max,
	dot,
	cross,
	normalize,
	smoothstep,
	step,
	pow,
	exp,
	sin,
	cos,
	atan,
	acos,
	refract,
	sRGBTransferOETF,
	sRGBTransferEOTF,
	reflect,
	fwidth,
	interleavedGradientNoise,
	negateOnBackSide,
	select,
	attribute,
	buffer,
	storage,
	uniform,
	renderGroup,
	uniformTexture,
	uniformCubeTexture,
	texture,
	texture3D,
	EnvironmentBRDF,
	textureBicubicLevel,
	textureSize,
	screenUV,
	uv,
	If,
	Loop,
	Break,
	Continue,
	Discard,
	Fn,
	OnObjectUpdate,
	property,
	varyingProperty,
	materialReference,
	positionLocal,
	positionGeometry,
	positionView,
	positionWorld,
	positionViewDirection,
	normalLocal,
	normalView,
	normalWorld,
	normalViewGeometry,
	clearcoatNormalView,
	tangentLocal,
	cameraPosition,
	cameraViewMatrix,
	cameraWorldMatrix,
	cameraProjectionMatrix,
	cameraNear,
	cameraFar,
	modelWorldMatrix,
	modelNormalMatrix,
	output,
	screenCoordinate,
	vertexIndex,
	instanceIndex,
	drawIndex,
	depth,
	frontFacing,
	faceDirection,
	diffuseColor,
	diffuseContribution,
	specularColor,
	specularColorBlended,
	specularF90,
	roughness,
	metalness,
	sheen,
	sheenRoughness,
	iridescence,
	iridescenceIOR,
	iridescenceThickness,
	clearcoat,
	clearcoatRoughness,
	emissive,
	ambientOcclusion,
	alphaT,
	anisotropy,
	anisotropyT,
	anisotropyB,
} as unknown as Tsl;

/** Where the types of three.js are asked for. */
export function asNode<T = Node>(value: Value): T {
	// Only the type changes: at run time it is the same object.
	return value as unknown as T;
}

/** For what three.js gives in its own types. */
export function asValue(node: object): Value {
	// Also the same object, so `value` on a texture input sets the texture of the three.js node
	// itself.
	return node as Value;
}
