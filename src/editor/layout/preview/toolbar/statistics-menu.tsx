/*
 * Shows rendering figures in a menu, grouped by separators. Opening and closing it only sets a
 * flag in the preview's state; Stats reads that flag on its timer and measures while it is set.
 * The figures are read back from the same state, so this component neither computes nor stores
 * any.
 */
import { Activity } from "lucide-react";
import { Fragment } from "react";
import { Button } from "../../../../ui/button.tsx";
import {
	DropdownMenu,
	DropdownMenuContent,
	DropdownMenuLabel,
	DropdownMenuSeparator,
	DropdownMenuTrigger,
} from "../../../../ui/dropdown-menu.tsx";
import type { Editor } from "../../../main.tsx";
import type { StatsValues } from "../stats.ts";

/**
 * A group must not be empty, since its first label is its React key. StatsValues accepts any
 * string as a key, so the compiler doesn't check these names against those that Stats writes.
 */
const groups: [label: string, value: keyof StatsValues][][] = [
	[
		["Average FPS", "averageFPS"],
		["Instantaneous FPS", "instantaneousFPS"],
		["Draw Calls", "drawCalls"],
	],
	[
		["Active Faces", "activeFaces"],
		["Active Meshes", "activeMeshes"],
		["Active Indices", "activeIndices"],
		["Active Bones", "activeBones"],
		["Active Particles", "activeParticles"],
	],
	[
		["Total Meshes", "totalMeshes"],
		["Total Vertices", "totalVertices"],
		["Total Materials", "totalMaterials"],
		["Total Textures", "totalTextures"],
		["Total Lights", "totalLights"],
	],
];

/** The values move only while it is open. */
export function StatisticsMenu({ editor }: { editor: Editor }) {
	const { preview } = editor.layout;
	const { statsValues } = preview.state;
	// setState merges, so the rest of the preview's state is kept when the flag changes.
	return (
		<DropdownMenu onOpenChange={(open: boolean) => preview.setState({ showStatsValues: open })}>
			<DropdownMenuTrigger asChild>
				<Button variant="ghost" size="icon" aria-label="Statistics">
					<Activity />
				</Button>
			</DropdownMenuTrigger>
			<DropdownMenuContent align="end" className="w-56" onCloseAutoFocus={preview.takeKeyboard}>
				<DropdownMenuLabel>Statistics</DropdownMenuLabel>
				{groups.map((rows) => (
					<Fragment key={rows[0]![0]}>
						<DropdownMenuSeparator />
						{rows.map(([label, key]) => (
							<StatRow key={key} label={label} value={statsValues?.[key]} />
						))}
					</Fragment>
				))}
			</DropdownMenuContent>
		</DropdownMenu>
	);
}

/**
 * A figure that isn't there yet leaves its place blank, while a measured 0 is shown as 0. Others
 * are rounded: 16.7 becomes 17.
 */
export function StatRow({ label, value }: { label: string; value: number | undefined }) {
	return (
		<div className="flex justify-between gap-4 px-2 py-0.5">
			<span className="text-muted-foreground">{label}</span>
			<span className="tabular-nums">{value?.toFixed(0)}</span>
		</div>
	);
}
