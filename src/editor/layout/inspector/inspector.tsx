import { Box, SearchX, SprayCan } from "lucide-react";
import { Component, type ComponentProps, createRef, type DragEvent } from "react";
import { isDomTextInputFocused } from "../../../tools/dom.ts";
import { isCamera } from "../../../tools/guards/nodes.ts";
import { onGizmoNodeChangedObservable } from "../../../tools/observables.ts";
import { EmptyState } from "../../../ui/empty-state.tsx";
import { SearchField } from "../../../ui/search-field.tsx";
import { Tabs, TabsContent, TabsList, TabsTrigger } from "../../../ui/tabs.tsx";
import { graphNodeDragType } from "../../dragged.ts";
import { keepSelectionTogether } from "../../edits/select-object.ts";
import { whenFree } from "../../edits/when-free.ts";
import { on, type Row } from "../../fields/row-kinds.ts";
import { Rows } from "../../fields/rows.tsx";
import { hiddenWithFields, IsSearched, inspectorSearch, setInspectorSearch } from "../../fields/search.ts";
import type { GraphObject } from "../../graph-object.ts";
import { useKeyboardScope } from "../../keyboard-scope.ts";
import type { Editor } from "../../main.tsx";
import { isUneditable, ObjectNotices } from "../../object-notices.tsx";
import { PanelBoundary } from "../panel-boundary.tsx";
import { followFlights } from "./camera/flight.ts";
import { EditorDecalsInspector } from "./decals/decals.tsx";
import { isShownFile } from "./file/file.rows.tsx";
import { isMarketplaceAsset } from "./marketplace-asset.rows.tsx";
import { findInspectors } from "./object-inspector.ts";
import { SelectionNotice } from "./selection-notice.tsx";

/** What has opened a list, a menu or a palette. Sections are expanded, too, but have no popup. */
const openMenus = ":is([role=combobox], [aria-haspopup])[aria-expanded=true]";

/** Something else may be selected in the scene while a file or an asset is shown. From here, no key must remove that. */
function Panel({ object, ...props }: ComponentProps<"div"> & { object: unknown }) {
	const ownKeys = useKeyboardScope();
	return <div ref={isShownFile(object) || isMarketplaceAsset(object) ? ownKeys : undefined} {...props} />;
}

/** Shows the properties of one object. It is refreshed after every edit that was made elsewhere. */
export class EditorInspector extends Component<{ editor: Editor }, { editedObject: unknown; search: string; tab: string }> {
	override state = { editedObject: null as unknown, search: inspectorSearch, tab: "entity" };

	/**
	 * Some fields only read the object when they are mounted, so each render mounts all of them again. But then the one in use would
	 * lose the keyboard or the click, and its open menu.
	 */
	private _mountings = 0;
	private _mountedFor: unknown = null;
	/** Since a field was in use, the last render has left all of them mounted. */
	private _isBehind = false;
	private _isWaiting = false;

	private readonly _fields = createRef<HTMLDivElement>();
	private readonly _showDragged = onGizmoNodeChangedObservable.add((node) => {
		if (node === this.state.editedObject) {
			this.refresh();
		}
	});

	private _stopFollowingFlights = () => {};

	/**
	 * For another kind of object, scrolls to the top. For the same kind the position is kept, since users often set the same
	 * field of several objects.
	 */
	override componentDidUpdate(_: unknown, { editedObject: former }: { editedObject: unknown }) {
		const { editedObject } = this.state;
		if (former !== editedObject && findInspectors(former)[0] !== findInspectors(editedObject)[0]) {
			this._fields.current?.scrollTo({ top: 0 });
		}
		if (former !== editedObject) {
			this._stopFollowingFlights();
			this._stopFollowingFlights = isCamera(editedObject) ? followFlights(editedObject, () => this._showFlown()) : () => {};
		}
		if (this._isBehind && !this._isWaiting) {
			this._isWaiting = true;
			whenFree(this, () => {
				this._isWaiting = false;
				if (this._isBehind) {
					this.refresh();
				}
			});
		}
	}

	/** If a field of the inspector moves the camera, it isn't redrawn during the edit. */
	private _showFlown(): void {
		if (!this.isInUse) {
			this.refresh();
		}
	}

	override componentWillUnmount() {
		onGizmoNodeChangedObservable.remove(this._showDragged);
		this._stopFollowingFlights();
	}

	get scrollTop(): number {
		return this._fields.current?.scrollTop ?? 0;
	}

	set scrollTop(top: number) {
		this._fields.current?.scrollTo({ top });
	}

	/** Also passes the object on to the animation editor. */
	setEditedObject(editedObject: unknown): void {
		this.setState({ editedObject });
		this.props.editor.layout.animations?.setEditedObject(editedObject);
	}

	showTab(tab: string): void {
		// Painted decals were only selected in the scene tree, since the gizmo would have been in the way.
		if (tab === "entity" && this.state.tab !== tab) {
			keepSelectionTogether(this.props.editor);
		}
		this.setState({ tab });
	}

	/** A field in which the user works keeps the keyboard and what is typed. */
	refresh(): void {
		this.forceUpdate();
	}

	/** The user is typing in a field. */
	get isTypedIn(): boolean {
		return isDomTextInputFocused() && this._fields.current?.contains(document.activeElement) === true;
	}

	/** The same, or a button is pressed, or a menu of a field is open. */
	get isInUse(): boolean {
		const fields = this._fields.current;
		return this.isTypedIn || (fields !== null && (fields.matches(":active") || fields.querySelector(openMenus) !== null));
	}

	/**
	 * Dragging a row has selected its object. After it was dropped on a field, Delete must not remove it instead of the object
	 * that is shown.
	 */
	private _selectShownAfterDrop({ dataTransfer }: DragEvent) {
		const { editedObject } = this.state;
		if (editedObject && dataTransfer.types.includes(graphNodeDragType)) {
			// Deferred, since the field may ask for the selection.
			// Without a row, it deselects all. The next object to drag is probably near the last one.
			setTimeout(() => this.props.editor.layout.graph.setSelectedNode(editedObject as GraphObject, { stays: true }));
		}
	}

	override render() {
		const { editedObject, search, tab } = this.state;
		const isLocked = isUneditable(editedObject);
		// Not when the refresh is asked for: React renders later, and the user may have clicked into a field by then.
		this._isBehind = this.isInUse && editedObject === this._mountedFor;
		if (!this._isBehind) {
			this._mountings++;
			this._mountedFor = editedObject;
		}
		return (
			<Panel
				object={editedObject}
				className="flex h-full w-full flex-col gap-2 p-2"
				data-testid="inspector"
				data-shows-selection
				onDropCapture={(event) => this._selectShownAfterDrop(event)}
			>
				<Tabs value={tab} onValueChange={(tab) => this.showTab(tab)} className="flex min-h-0 flex-1 flex-col gap-2">
					<TabsList className="w-full">
						<TabsTrigger value="entity">
							<Box className="size-4" /> Entity
						</TabsTrigger>
						<TabsTrigger value="decal">
							<SprayCan className="size-4" /> Decal
						</TabsTrigger>
					</TabsList>
					<ObjectNotices object={editedObject} />
					{editedObject ? <SelectionNotice editor={this.props.editor} object={editedObject} /> : null}
					<SearchField
						label="Search properties"
						value={search}
						onChange={(search) => {
							setInspectorSearch(search);
							this.setState({ search });
						}}
					/>
					<TabsContent ref={this._fields} value="entity" className="min-h-0 flex-1 overflow-auto">
						<div className={isLocked ? "cursor-not-allowed" : ""}>
							<div inert={isLocked} className={`group/fields flex flex-col gap-1 ${isLocked ? "opacity-50" : ""}`}>
								{editedObject !== null && !isMarketplaceAsset(editedObject) && search.trim() !== "" && (
									<p className={`pt-6 text-center text-muted-foreground ${hiddenWithFields}`}>No property matches the search.</p>
								)}
								{editedObject ? (
									<IsSearched value>{this._renderInspectors(editedObject)}</IsSearched>
								) : (
									<EmptyState icon={SearchX} title="No object selected" />
								)}
							</div>
						</div>
					</TabsContent>
					<TabsContent value="decal" className="min-h-0 flex-1 overflow-auto">
						<EditorDecalsInspector editor={this.props.editor} />
					</TabsContent>
				</Tabs>
			</Panel>
		);
	}

	private _renderInspectors(object: object) {
		const rows = findInspectors(object).map((inspector): Row<object> => on(() => object as never, inspector.rows)); // tested for it
		const { editor } = this.props;
		// If an object can't be shown, the panel still works for all others.
		return (
			<PanelBoundary key={this._mountings} title="Inspector" onError={(message) => editor.layout.console.error(message)}>
				<Rows rows={rows} object={object} editor={editor} />
			</PanelBoundary>
		);
	}
}
