import { RegisterNodeType, type Scene, TransformNode } from "korvale";
import { Flame } from "lucide-react";
import { fileForEach } from "../../src/kinds/files/file-for-each.ts";
import { registerKind } from "../../src/kinds/index.ts";
import { giveNewIds } from "../../src/tools/new-ids.ts";

// A kind of object that only this file knows. Everything that deals with objects must take it as one of its own.

export class Beacon extends TransformNode {
	power = 1;
	override getClassName() {
		return "Beacon";
	}
	override serialize() {
		return { ...super.serialize(), power: this.power };
	}
}
RegisterNodeType("Beacon", (name, scene) => new Beacon(name, scene as Scene));

registerKind({
	classNames: ["Beacon"],
	family: "transformNode",
	add: [
		{
			id: "add-beacon",
			text: "Beacon",
			make: (editor, parent) =>
				Object.assign(giveNewIds(new Beacon("New Beacon", editor.layout.preview.scene!)), { parent: parent ?? null }),
		},
	],
	file: fileForEach({
		folder: "beacons",
		words: "beacon",
		read: (record, { scene, rootUrl }) => Object.assign(TransformNode.Parse(record, scene, rootUrl) as Beacon, { power: record.power }), // by its type
	}),
	icon: Flame,
	viewportIcon: () => "🔥",
});
