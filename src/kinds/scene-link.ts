/*
 * Ties link nodes, which show another scene below themselves, to their records and to the objects
 * that come with them.
 */
import { Link } from "lucide-react";
import { getLinkShift } from "../tools/scene/object-path.ts";
import { fileForEach, readNodeOf } from "./files/file-for-each.ts";
import { placeMetadata } from "./files/records.ts";
import type { ObjectKind } from "./kind.ts";
import { listLinks, type SceneLinkNode } from "./scene-link/scene-link-node.ts";

/** Its file names a scene folder; what that holds is read when all kinds of objects are there. */
export const sceneLink: ObjectKind<SceneLinkNode> = {
	classNames: ["SceneLinkNode"],
	family: "transformNode",
	list: listLinks,
	file: fileForEach<SceneLinkNode>({
		folder: "sceneLinks",
		words: "scene link",
		describe: ({ name }) => `scene link node ${name}`,
		read: readNodeOf("SceneLinkNode"),
		write(link) {
			const record = link.serialize();
			placeMetadata(record);
			return record;
		},
	}),
	// A link without content has no companions. The nodes of the content are left out, as they
	// hang below the link.
	getCompanions: ({ content }) =>
		content ? [...content.animationGroups, ...content.particleSystems, ...content.spriteManagers, ...content.layers] : [],
	completeForGame(link, record) {
		// A new object is made, so the metadata that the record held before stays unchanged, and
		// missing metadata is no problem.
		record.metadata = { ...record.metadata, idSuffix: getLinkShift(link).suffix };
	},
	icon: Link,
	isClosed: true,
};
