/*
 * Shows and edits a `RagdollSession`: fields for the whole ragdoll, a list of its entries, and the
 * details of the selected one. The components keep no copy of the data. Fields write straight into
 * the session or the entry and then have the session rebuild, so that the bodies follow each edit.
 * What is shown is read from the session while rendering, so the parent has to redraw when the
 * session changes, as the tab does on `onChanged`.
 */
import { type RagdollBodyConfiguration, Vector3 } from "korvale";
import { Minus, PersonStanding, Plus, X } from "lucide-react";
import { Button } from "../../../ui/button.tsx";
import { cn } from "../../../ui/class-names.ts";
import { DisabledReason } from "../../../ui/disabled-reason.tsx";
import { getObjectKey } from "../../../ui/object-key.ts";
import { ReorderableList } from "../../../ui/reorderable-list.tsx";
import type { EditorWindow } from "../../editor-window.ts";
import { EditorInspectorListField } from "../../fields/list.tsx";
import type { Row } from "../../fields/row-kinds.ts";
import { Rows } from "../../fields/rows.tsx";
import { EditorInspectorSectionField } from "../../fields/section.tsx";
import type { ValueConversion } from "../../fields/value.ts";
import { useKeyboardScope } from "../../keyboard-scope.ts";
import type { RagdollSession } from "./session.ts";

export interface RagdollInspectorProps {
	editor: EditorWindow;
	session: RagdollSession;
}

/**
 * Belongs in each field that writes a value, also in those inside a "pair" and in the bone fields
 * of `Details`, because edits in this tab have no undo steps.
 */
const unrecorded = { noUndoRedo: true } as const;
const follow = (session: RagdollSession) => session.rebuild();

const ragdollRows: Row<RagdollSession>[] = [
	{
		...unrecorded,
		kind: "list",
		label: "Skeleton",
		property: "skeletonName",
		items: ({ skeletons }) => skeletons.map(({ name }) => ({ text: name, value: name })),
		follow,
	},
	{
		...unrecorded,
		kind: "list",
		label: "Root Node",
		property: "rootNodeId",
		search: true,
		// Stored by id and not by name, since several nodes of a model can share a name. The id is
		// the key for the same reason.
		items: ({ nodes }) => nodes.map(({ name, id }) => ({ text: name, value: id, key: id })),
		follow,
	},
	{ ...unrecorded, kind: "number", label: "Scaling Factor", property: "scalingFactor", min: 0.01, follow },
];

/** An entry, and the session that builds the bodies from it. */
interface Edited {
	entry: RagdollBodyConfiguration;
	session: RagdollSession;
}

/**
 * Shared by all entries, so these vectors must not be handed out themselves, only copies of them.
 */
const directions = { X: Vector3.Right(), Y: Vector3.Up(), Z: Vector3.Forward() };

/** An axis of its own, as the template finds it, is none of the choices. */
const toDirection: ValueConversion = {
	// Only an exact match counts: (0, 1, 0) shows as "Y", while (0, -1, 0) or a slanted axis shows
	// as "other", which is not among the items. A missing axis shows as "None".
	show: (axis: Vector3 | null | undefined) =>
		axis ? (Object.entries(directions).find(([, direction]) => direction.equals(axis))?.[0] ?? "other") : "None",
	// The copy keeps a later change to one entry's axis from reaching the other entries and the
	// choices. The cast only satisfies the compiler, since any item's value can arrive here.
	store: (name: string) => directions[name as "X"]?.clone(), // "None" has no direction
};

/**
 * The values are the keys of `directions`, so "X" is listed as "Axis X" and stored as (1, 0, 0).
 */
const axisItems = ["None", "X", "Y", "Z"].map((value) => ({ text: value === "None" ? value : `Axis ${value}`, value }));

/**
 * The rows of an entry are given the `Edited` pair as their object, and therefore take the session
 * out of it.
 */
const rebuild = ({ session }: Edited) => session.rebuild();
const field = { ...unrecorded, follow: rebuild } as const;

/**
 * The paths begin with "entry." because the object of these rows is the pair, not the entry
 * itself.
 */
const entryRows: Row<Edited>[] = [
	{ ...field, kind: "number", label: "Width", property: "entry.width" },
	{ ...field, kind: "number", label: "Height", property: "entry.height" },
	{ ...field, kind: "number", label: "Depth", property: "entry.depth" },
	{ ...field, kind: "number", label: "Mass", property: "entry.mass", min: 0, fallback: 1 },
	{ ...field, kind: "number", label: "Restitution", property: "entry.restitution", min: 0, max: 1 },
	{ ...field, kind: "list", label: "Rotation Axis", property: "entry.rotationAxis", items: axisItems, convert: toDirection },
	{
		kind: "pair",
		rows: [
			{ ...field, kind: "number", label: "Min", property: "entry.min" },
			{ ...field, kind: "number", label: "Max", property: "entry.max" },
		],
	},
	{ ...field, kind: "number", label: "Box Offset", property: "entry.boxOffset" },
	{ ...field, kind: "list", label: "Offset Axis", property: "entry.boneOffsetAxis", items: axisItems, convert: toDirection },
];

/**
 * Which sections appear depends on the session: the template is offered only while there are no
 * entries, the list needs a skeleton, and the details need a selection. `Details` is keyed by the
 * entry object, so choosing another entry mounts new fields and no half-typed text moves over to
 * it.
 */
export function RagdollEditorInspector({ editor, session }: RagdollInspectorProps) {
	const { configurations, selectedConfiguration: selected, isRunning } = session;
	return (
		<div className="flex flex-col gap-2">
			<EditorInspectorSectionField title="Ragdoll">
				<Rows rows={ragdollRows} object={session} editor={editor} />
				<DisabledReason
					disabledReason={configurations.length === 0 ? "Apply a template or add a configuration first: the ragdoll has no bodies." : null}
				>
					<Button
						variant={isRunning ? "destructive" : "secondary"}
						className="w-full"
						disabled={configurations.length === 0}
						onClick={() => session.toggleFall()}
					>
						Apply and preview Ragdoll
					</Button>
				</DisabledReason>
			</EditorInspectorSectionField>
			{configurations.length === 0 && (
				<EditorInspectorSectionField title="Templates">
					<p className="whitespace-normal px-1 text-muted-foreground">
						Start by applying a template to quickly set up your ragdoll configuration.
					</p>
					<Button variant="ghost" className="justify-start" onClick={() => session.applyTemplate()}>
						<PersonStanding />
						Mixamo template
					</Button>
				</EditorInspectorSectionField>
			)}
			{session.skeleton && <Configurations session={session} />}
			{selected && <Details key={getObjectKey(selected)} entry={selected} session={session} editor={editor} />}
		</div>
	);
}

function Configurations({ session }: { session: RagdollSession }) {
	const { configurations, selectedConfiguration: selected } = session;
	// Removing by keyboard within the list does the same as the minus button.
	const list = useKeyboardScope({ remove: () => session.removeSelected() });
	return (
		<EditorInspectorSectionField title="Configuration">
			<div className="flex justify-end gap-1">
				<Button
					variant="ghost"
					size="icon-sm"
					aria-label="Remove configuration"
					disabled={!selected}
					onClick={() => session.removeSelected()}
				>
					<Minus />
				</Button>
				<Button variant="ghost" size="icon-sm" aria-label="Add configuration" onClick={() => session.add()}>
					<Plus />
				</Button>
			</div>
			<div ref={list} role="listbox" aria-label="Configuration">
				<ReorderableList
					items={configurations}
					getKey={getObjectKey}
					onReorder={(order) => {
						// Assigned before the rebuild, so that the bodies are made in the new
						// order.
						session.configurations = order;
						session.rebuild();
					}}
					renderItem={(entry) => (
						<div
							role="option"
							tabIndex={-1}
							aria-selected={entry === selected}
							className={cn("flex h-6 items-center rounded-sm px-2 outline-none", entry === selected ? "bg-selected" : "hover:bg-accent")}
							onClick={() => session.select(entry)}
						>
							<span className="truncate">{entry.name}</span>
						</div>
					)}
				/>
			</div>
		</EditorInspectorSectionField>
	);
}

/**
 * Edits the selected entry's bones and values. A bone's key is its name and the place of its next
 * occurrence: for Hips, Spine, Hips the keys are "Hips 2", "Spine -1" and "Hips -1". They stay
 * distinct even when a name is repeated.
 */
function Details({ entry, session, editor }: Edited & { editor: EditorWindow }) {
	// An entry without bones gets its own empty list here. Everything below changes that list in
	// place, so it has to be the one in the entry, not a copy.
	const bones = (entry.bones ??= []);
	// A bone can stand there twice, until the user has chosen another.
	const keyed = bones.map((bone, index) => ({ bone, index, key: `${bone} ${bones.indexOf(bone, index + 1)}` }));
	// Without a skeleton there is nothing to choose from, and the list is empty.
	const items = session.skeleton?.bones.map(({ name }) => ({ text: name, value: name })) ?? [];
	return (
		<EditorInspectorSectionField title="Configuration Details">
			{keyed.map(({ bone, index, key }) => (
				<div key={key} className="flex items-center gap-1">
					<div className="min-w-0 flex-1">
						<EditorInspectorListField
							{...unrecorded}
							label={bone}
							object={bones}
							property={String(index)}
							items={items}
							search
							follow={() => session.rebuild()}
						/>
					</div>
					<Button
						variant="ghost"
						size="icon-sm"
						aria-label={`Remove ${bone}`}
						title={`Remove ${bone}`}
						disabled={bones.length < 2}
						onClick={() => {
							// The button is disabled when one bone is left, so this can't empty
							// the list.
							bones.splice(index, 1);
							session.rebuild();
						}}
					>
						<X />
					</Button>
				</div>
			))}
			<Button
				variant="ghost"
				onClick={() => {
					// The skeleton's first bone is only a start, for the user to change. It may
					// already be in the list, which is how a name comes to stand there twice.
					bones.push(session.skeleton?.bones[0]?.name ?? "");
					session.rebuild();
				}}
			>
				<Plus />
				Add bone
			</Button>
			<Rows rows={entryRows} object={{ entry, session }} editor={editor} />
		</EditorInspectorSectionField>
	);
}
