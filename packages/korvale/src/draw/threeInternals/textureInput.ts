import { type Node, type NodeBuilder, type Texture, TextureNode } from "three/webgpu";
import { asNode, asValue, tsl, type Value } from "../tsl.ts";
import { detailsOf, type TextureNodeInternals } from "./internals.ts";

/**
 * A texture whose picture changes from one drawn object to the next. Coordinates are taken as they are: the library
 * would turn and flip them for each read, in case it is one of its own pictures.
 */
class TextureInputNode extends TextureNode implements TextureNodeInternals {
	static get type(): string {
		return "TextureNode";
	}

	setupUV(_builder: NodeBuilder, coordinates: Node): Node {
		return coordinates;
	}
}

/** A picture that was drawn. The library would find out for each draw, and tell the shader, whether it is one. */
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
	// With coordinates from the start, the library leaves out the texture's own matrix.
	const node = new type(placeholder, asNode(coordinates));
	// Else all that show the same picture at first would become one.
	node.mergeable = false;
	return asValue(node);
}

export const textureInput = (placeholder: Texture): Value => make(TextureInputNode, placeholder, tsl.vec2(0, 0));

/** Shows only what was drawn into a target before. */
export const targetInput = (placeholder: Texture, coordinates: Value): Value => make(TargetInputNode, placeholder, coordinates);
