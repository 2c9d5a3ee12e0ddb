import { type Action, Actions, DockLocation, ICloseType, Layout, Model, type TabNode, TabSetNode } from "flexlayout-react";
import { Observable } from "korvale";
import { Component, cloneElement, type PropsWithChildren, type ReactElement, type ReactNode } from "react";
import { giveKeyboardToPanel, useKeyboardScope } from "./keyboard-scope.ts";
import { EditorAnimation } from "./layout/animation/animation.tsx";
import { EditorAssetsBrowser } from "./layout/assets-browser/assets-browser.tsx";
import { EditorAssistant } from "./layout/assistant/assistant.tsx";
import { playAssistantSmokeEffectOnce } from "./layout/assistant/smoke-effect.ts";
import { EditorConsole } from "./layout/console/console.tsx";
import { closablePanels, createDefaultLayout, fixedPanels, laterPanels, layoutVersion } from "./layout/default-layout.ts";
import { EditorGraph } from "./layout/graph/graph.tsx";
import { EditorInspector } from "./layout/inspector/inspector.tsx";
import { EditorMarketplaceBrowser } from "./layout/marketplace/marketplace.tsx";
import { PanelBoundary } from "./layout/panel-boundary.tsx";
import { EditorPreview } from "./layout/preview/preview.tsx";
import { SidePanel } from "./layout/side-panel.tsx";
import { readStoredLayout, storeLayout } from "./layout/stored-layout.ts";
import { EditorTerminal } from "./layout/terminal/terminal.tsx";
import { EditorToolbar } from "./layout/toolbar/toolbar.tsx";
import type { Editor } from "./main.tsx";
import { UnsavedDot } from "./unsaved-dot.tsx";
import { offerToSave } from "./unsaved-work.ts";

export interface LayoutTabOptions {
	/** The tab's id and component key; a random one when absent, written back here. */
	id?: string;
	title: string;
	enableClose?: boolean;
	/** Bring the new tab to the front; otherwise the one in front stays there. */
	setAsActiveTab?: boolean;
	/** The new tab joins the tabset of this tab. */
	neighborId?: string;
}

/** Delete and copy apply to the selection in the scene while the focus is there. */
const scenePanels = ["graph", "preview", "inspector"];

const OwnPanel = ({ id, children }: PropsWithChildren<{ id: string }>) => (
	<div ref={useKeyboardScope()} data-panel={id} className="contents">
		{children}
	</div>
);

/** Tabs that have a check mark in the menus. */
const trackedTabs = closablePanels.map(({ panel }) => panel.id!);

/**
 * The dock layout: creates every panel once and gives all code access to them (`editor.layout.preview`). To add a panel, add a
 * member, an entry in `_components`, and a tab in layout/default-layout.ts.
 */
export class EditorLayout extends Component<{ editor: Editor }> {
	preview!: EditorPreview;
	console!: EditorConsole;
	inspector!: EditorInspector;
	graph!: EditorGraph;
	assets!: EditorAssetsBrowser;
	animations!: EditorAnimation;
	terminal!: EditorTerminal;
	/** Only with experimental features. */
	assistant: EditorAssistant | null = null;
	/** Undefined while its tab is closed. */
	marketplace: EditorMarketplaceBrowser | null = null;

	/** Notified after every change of the arrangement, once it is stored. */
	readonly onLayoutChanged = new Observable<void>();

	private readonly _components = new Map<string, ReactElement>([
		["console", <EditorConsole key="console" editor={this.props.editor} ref={(panel) => this._setPanel("console", panel)} />],
		["preview", <EditorPreview key="preview" editor={this.props.editor} ref={(panel) => this._setPanel("preview", panel)} />],
		["inspector", <EditorInspector key="inspector" editor={this.props.editor} ref={(panel) => this._setPanel("inspector", panel)} />],
		[
			"assets-browser",
			<EditorAssetsBrowser key="assets-browser" editor={this.props.editor} ref={(panel) => this._setPanel("assets", panel)} />,
		],
		["animations", <EditorAnimation key="animations" editor={this.props.editor} ref={(panel) => this._setPanel("animations", panel)} />],
		["terminal", <EditorTerminal key="terminal" editor={this.props.editor} ref={(panel) => this._setPanel("terminal", panel)} />],
		[
			"marketplace",
			<EditorMarketplaceBrowser key="marketplace" editor={this.props.editor} ref={(panel) => void (this.marketplace = panel)} />,
		],
		["graph", <EditorGraph key="graph" editor={this.props.editor} ref={(panel) => this._setPanel("graph", panel)} />],
	]);

	/** The stored arrangement has a maximized tabset, behind which the panels would not even be created. */
	private _maximizedAtStart: string | null = null;
	private readonly _model: Model = this._restoreModel();
	/** For each added tab, the tab that was selected before. It is selected again when the added one is closed. */
	private readonly _coveredTabs = new Map<string, string>();

	override componentDidMount() {
		this._updateOpenedTabs();
	}

	override render() {
		return (
			<div className="flex h-screen w-screen flex-col overflow-hidden">
				<EditorToolbar editor={this.props.editor} />
				<div className="flex min-h-0 flex-1">
					{/* Beside a wide assistant, its panels have no room and would overlap it. */}
					<div className="relative min-w-0 flex-1 overflow-clip">
						<Layout
							model={this._model}
							factory={(node) => this._createContent(node)}
							onRenderTab={(node, shown) => {
								shown.content = (
									<>
										<UnsavedDot tab={node.getId()} />
										{shown.content}
									</>
								);
							}}
							onAction={(action) => this._prepareAction(action)}
							onModelChange={(model, { type }) =>
								this._storeModel(model, type !== Actions.SELECT_TAB && type !== Actions.SET_ACTIVE_TABSET)
							}
						/>
					</div>
					{this._renderAssistant()}
				</div>
			</div>
		);
	}

	private _renderAssistant() {
		const { editor } = this.props;
		const { enableExperimentalFeatures, assistantOpen } = editor.state;
		return (
			enableExperimentalFeatures && (
				<SidePanel isOpen={assistantOpen} onClose={() => editor.setAssistantOpen(false)} onOpen={playAssistantSmokeEffectOnce}>
					<OwnPanel id="assistant">
						<EditorAssistant editor={editor} open={assistantOpen} ref={(panel) => void (this.assistant = panel)} />
					</OwnPanel>
				</SidePanel>
			)
		);
	}

	/** Shows a component in a tab of its own and returns the tab's id. A tab of the same id is replaced where it stands. */
	addLayoutTab(component: ReactElement, options: LayoutTabOptions): string {
		const id = (options.id ??= crypto.randomUUID());
		const { title: name, enableClose } = options;
		const front = this._model.getActiveTabset()?.getSelectedNode()?.getId();
		// A new key, so that a component of the same type is mounted again.
		this._components.set(id, cloneElement(component, { key: crypto.randomUUID() }));

		if (this._getTab(id)) {
			this._model.doAction(Actions.updateNodeAttributes(id, { name, enableClose }));
			this.forceUpdate();
		} else {
			const target = this._getTab(options.neighborId)?.getParent() ?? this._model.getActiveTabset() ?? this._model.getFirstTabSet()!;
			const covered = target instanceof TabSetNode && target.getSelectedNode()?.getId();
			if (covered) {
				this._coveredTabs.set(id, covered);
			}
			const tab = { type: "tab", id, name, component: id, enableClose, closeType: ICloseType.Always, enableRenderOnDemand: false };
			this._model.doAction(Actions.addTab(tab, target.getId(), DockLocation.CENTER, -1, true));
		}
		const wanted = options.setAsActiveTab ? id : front;
		if (wanted) {
			this.selectTab(wanted);
		}
		return id;
	}

	removeLayoutTab(id: string): void {
		const tab = this._getTab(id);
		if (!tab) {
			return;
		}
		const neighbors = tab.isSelected() ? tab.getParent()!.getChildren() : [];
		const next = neighbors.find((neighbor) => neighbor.getId() === this._coveredTabs.get(id)) ?? neighbors[0];
		this._model.doAction(Actions.deleteTab(id));
		if (next) {
			this.selectTab(next.getId());
		}
	}

	/** Closes a closable panel, or reopens it where it belongs. */
	togglePanel(id: string): void {
		if (this.hasTab(id)) {
			this.removeLayoutTab(id);
			return;
		}
		const closed = closablePanels.find(({ panel }) => panel.id === id);
		const target = this._getTab(closed?.neighborId)?.getParent();
		if (closed && target) {
			this._model.doAction(Actions.addTab(closed.panel, target.getId(), DockLocation.CENTER, -1, true));
		}
	}

	hasTab(id: string): boolean {
		return this._getTab(id) !== undefined;
	}

	selectTab(id: string): void {
		const tab = this._getTab(id);
		if (!tab || tab.isVisible()) {
			return;
		}
		// Hidden behind a maximized panel, it would not be visible.
		const maximized = this._model.getMaximizedTabset();
		if (maximized && maximized !== tab.getParent()) {
			this._model.doAction(Actions.maximizeToggle(maximized.getId()));
		}
		this._model.doAction(Actions.selectTab(id));
	}

	/** For what the user, and nobody else, brings to the front. */
	showPanel(id: string): void {
		this.selectTab(id);
		this._giveKeyboard(id);
	}

	private _giveKeyboard(id: string) {
		giveKeyboardToPanel(id);
		if (id === "terminal") {
			this.terminal.focus();
		}
	}

	isTabMaximized(id: string): boolean {
		const parent = this._getTab(id)?.getParent();
		return parent instanceof TabSetNode && parent.isMaximized();
	}

	private _setPanel(name: "preview" | "console" | "inspector" | "graph" | "assets" | "animations" | "terminal", panel: Component | null) {
		// When a panel is rebuilt after an error, React first sets its ref to null, and then to the new instance.
		if (panel) {
			Object.assign(this, { [name]: panel });
		}
		const id = this._maximizedAtStart;
		if (id) {
			this._maximizedAtStart = null;
			// All panels are created together, so none is missing from here on.
			queueMicrotask(() => this._model.doAction(Actions.maximizeToggle(id)));
		}
	}

	/** Handles the user's actions on tabs. One with unsaved work is only closed once the user has answered. */
	private _prepareAction(action: Action): Action | undefined {
		if (action.type === Actions.SELECT_TAB) {
			// Once it is shown. The scene would take the keys otherwise: Delete removes what is selected there.
			requestAnimationFrame(() => this._giveKeyboard(action.data.tabNode));
		}
		if (action.type !== Actions.DELETE_TAB) {
			return action;
		}
		const id: string = action.data.node;
		void offerToSave(id).then((isConfirmed) => isConfirmed !== false && this.removeLayoutTab(id));
		return undefined;
	}

	private _getTab(id: string | undefined): TabNode | undefined {
		const node = id === undefined ? undefined : this._model.getNodeById(id);
		return node?.getType() === "tab" ? (node as TabNode) : undefined;
	}

	private _createContent(node: TabNode): ReactNode {
		const key = node.getComponent();
		const component = key === undefined ? undefined : this._components.get(key);
		if (!component) {
			// Tabs that were added at run time are stored, too, but their content is gone after a reload.
			if (key !== undefined) {
				setTimeout(() => this.removeLayoutTab(key));
			}
			return <p className="p-2">Error, see console...</p>;
		}
		node.setEventListener("resize", () => requestAnimationFrame(() => this.preview?.resize()));
		return (
			<PanelBoundary title={node.getName()} onError={(message) => this.console?.error(message)}>
				{scenePanels.includes(key!) ? component : <OwnPanel id={key!}>{component}</OwnPanel>}
			</PanelBoundary>
		);
	}

	private _restoreModel(): Model {
		try {
			const stored = readStoredLayout();
			if (stored?.version === layoutVersion) {
				// Sizes come from this version, the arrangement from the user.
				const model = Model.fromJson({ ...stored, global: createDefaultLayout(() => true).global });
				for (const { panel, neighborId } of laterPanels) {
					const neighbor = model.getNodeById(neighborId);
					if (neighbor && !model.getNodeById(panel.id!)) {
						model.doAction(Actions.addTab(panel, neighbor.getParent()!.getId(), DockLocation.CENTER, -1, false));
					}
				}
				if (fixedPanels.every((id) => !this._components.has(id) || model.getNodeById(id))) {
					this._maximizedAtStart = model.getMaximizedTabset()?.getId() ?? null;
					if (this._maximizedAtStart) {
						model.doAction(Actions.maximizeToggle(this._maximizedAtStart));
					}
					return model;
				}
			}
		} catch {
			// If the stored arrangement is invalid, the default is used.
		}
		return Model.fromJson(createDefaultLayout((key) => this._components.has(key)));
	}

	private _storeModel(model: Model, isArranged: boolean) {
		try {
			storeLayout(model.toJson(), isArranged);
		} catch {
			// If it can't be stored, the arrangement still applies to this window.
		}
		this._updateOpenedTabs();
		this.onLayoutChanged.notify();
	}

	private _updateOpenedTabs() {
		const { editor } = this.props;
		const openedTabs = trackedTabs.filter((id) => this._getTab(id));
		if (openedTabs.length !== editor.state.openedTabs.length || openedTabs.some((id) => !editor.state.openedTabs.includes(id))) {
			editor.setState({ openedTabs }, () => editor.updateMenu());
		}
	}
}
