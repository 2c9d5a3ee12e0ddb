import { type Node, type NodeBuilder, type Texture, TextureNode } from "three/webgpu";
import { asNode, asValue, tsl, type Value } from "../tsl.ts";
import { detailsOf, type TextureNodeInternals } from "./internals.ts";

/**
 * A texture node whose texture changes from one drawn object to the next. Coordinates are taken as they are: three.js would
 * transform and flip them for each read, in case it is a render target.
 */
class TextureInputNode extends TextureNode implements TextureNodeInternals {
	static get type(): string {
		return "TextureNode";
	}

	setupUV(_builder: NodeBuilder, coordinates: Node): Node {
		return coordinates;
	}
}

/** Reads a render target. three.js would find out for each draw, and tell the shader, whether it is one. */
class TargetInputNode extends TextureInputNode {
	override setupUV(builder: NodeBuilder, coordinates: Node): Node {
		if (!detailsOf(builder).isFlipY()) {
			return coordinates;
		}
		const at = tsl.vec2(asValue(coordinates)).toVar();
		return asNode(tsl.vec2(at.x, at.y.oneMinus()));
	}
}

function make(type: typeof TextureInputNode, placeholder: Texture, coordinates: Value): Value {
	// With coordinates from the start, three.js leaves out the texture's own matrix.
	const node = new type(placeholder, asNode(coordinates));
	// Else three.js would merge all that have the same texture at first.
	node.mergeable = false;
	return asValue(node);
}

export const textureInput = (placeholder: Texture): Value => make(TextureInputNode, placeholder, tsl.vec2(0, 0));

/** For textures that were rendered. */
export const targetInput = (placeholder: Texture, coordinates: Value): Value => make(TargetInputNode, placeholder, coordinates);
