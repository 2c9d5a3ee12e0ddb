import { type Node, type NodeBuilder, type Texture, TextureNode } from "three/webgpu";
import { asNode, tsl, type Value } from "../shaderWords.ts";
import type { PictureReader } from "./inside.ts";

/**
 * A texture whose picture changes from one drawn object to the next. Coordinates are taken as they are: the library
 * would turn and flip them for each read, in case it is one of its own pictures.
 */
class PictureNode extends TextureNode implements PictureReader {
	static get type(): string {
		return "TextureNode";
	}

	setupUV(_builder: NodeBuilder, coordinates: Node): Node {
		return coordinates;
	}
}

export function pictureNode(placeholder: Texture): Value {
	// With coordinates from the start, the library leaves out the texture's own matrix.
	const node = new PictureNode(placeholder, asNode(tsl.vec2(0, 0)));
	// Else all that show the same picture at first would become one.
	node.mergeable = false;
	return node as unknown as Value;
}
