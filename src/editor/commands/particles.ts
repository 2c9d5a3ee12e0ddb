import type { ObjectOf } from "korvale";
import { Sparkles } from "lucide-react";
import { listShown } from "../../tools/scene/contents.ts";
import type { Command } from "../commands.ts";

/** All systems of the scene at once; like the buttons of a single one, none of it is an edit. */
const withAll = (text: string, run: (system: ObjectOf<"particleSystems">) => void): Command => ({
	text,
	palette: "Scene",
	icon: Sparkles,
	run({ layout: { preview } }) {
		const scene = preview.shownScene;
		if (scene) {
			[...listShown(scene, "particleSystems")].forEach(run);
		}
	},
});

export const commands: Record<string, Command> = {
	"reset-all-particle-systems": withAll("Reset all Particle Systems", (system) => system.reset()),
	"stop-all-particle-systems": withAll("Stop all Particle Systems", (system) => system.stop()),
	"start-all-particle-systems": withAll("Start all Particle Systems", (system) => system.start()),
};
