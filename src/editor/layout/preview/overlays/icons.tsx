import { type Camera, Mesh, type Node, type Observer, Ray, type Scene, Vector3 } from "korvale";
import { isClick } from "korvale/click";
import { Component } from "react";
import { getKind, kinds } from "../../../../kinds/index.ts";
import { projectVectorOnScreen } from "../../../../tools/maths/projection.ts";
import { isNodeLocked } from "../../../../tools/node/metadata.ts";
import { getOwnFor } from "../../../../tools/scene/contents.ts";
import { selectObject, showCameraView } from "../../../edits/select-object.ts";
import type { Editor } from "../../../main.tsx";
import { toCanvasPoint } from "../fixed-dimensions.ts";
import { isPickable } from "../picking.ts";
import { isTriangleSeen } from "../triangle.ts";

/** The icon of the object with the gizmo is translucent, so that the handles are visible. */
const opacityOverGizmo = "0.4";

/** Objects with icons are searched again after this many milliseconds in which the view changes. */
const rebuildInterval = 1000;
/** Milliseconds of a frame for the rays to these objects. One through a large scene may take two. */
const raysTime = 4;

/** Icons over lights, cameras and other objects that have no visible shape to click on. */
export class EditorPreviewIcons extends Component<{ editor: Editor; hidden: boolean }, { nodes: Node[] }> {
	override state = { nodes: [] as Node[] };

	private _frame: (() => void) | null = null;
	/** An empty mesh outside the scene's lists, used to check whether a position is in view. */
	private _probe: Mesh | null = null;
	private _camera: Camera | null = null;
	private _cameraObserver: Observer<Camera> | null = null;
	private readonly _elements = new Map<Node, HTMLElement>();
	/** The button went down on an icon, and it may still be a click. */
	private _press: PointerEvent | null = null;
	private _fadeIn: ReturnType<typeof setTimeout> | undefined;
	/** The object with the gizmo. */
	private _held: Node | null = null;

	get enabled(): boolean {
		return this._frame !== null;
	}

	start(): void {
		const { engine, scene } = this.props.editor.layout.preview;
		if (this._frame || !engine || !scene) {
			return;
		}
		this._probe?.dispose();
		this._probe = new Mesh("editor-preview-icons-temp-node", scene);
		scene.removeMesh(this._probe);

		let elapsed = 0;
		let isViewDirty = true;
		let objects: Node[] = [];
		let unchecked: Node[] | null = null;
		let seen: Node[] = [];
		let transforms = "";
		this._frame = () => {
			const { preview } = this.props.editor.layout;
			// The camera preview is drawn in the same frame, from another camera.
			if (!preview.renderScene || !engine.isInMainView || engine.isDozing) {
				return;
			}
			if (scene.activeCamera && scene.activeCamera !== this._camera) {
				this._camera?.onViewMatrixChangedObservable.remove(this._cameraObserver);
				this._camera = scene.activeCamera;
				isViewDirty = true;
				this._cameraObserver = this._camera.onViewMatrixChangedObservable.add(() => {
					isViewDirty = true;
				});
			}
			// An icon must not outlive its object. A linked scene that is read anew brings as many objects as before, in the same places.
			const listed = listWithIcons(preview.scene);
			if (listed.length !== objects.length || listed.some((node, index) => node !== objects[index])) {
				objects = listed;
				unchecked = null;
				elapsed = rebuildInterval;
				isViewDirty = true;
			}
			const newTransforms = this._describeTransforms(objects);
			if (transforms !== newTransforms) {
				transforms = newTransforms;
				isViewDirty = true;
			}
			this._dimHeldIcon();
			if (!isViewDirty && !unchecked) {
				return;
			}
			elapsed += scene.deltaTime;
			if (!unchecked && elapsed >= rebuildInterval) {
				elapsed = 0;
				isViewDirty = false;
				unchecked = objects.toReversed();
				seen = [];
			}
			const end = performance.now() + raysTime;
			while (unchecked?.length && performance.now() < end) {
				const node = unchecked.pop()!; // there is one
				if (this._isInView(getPosition(node), true)) {
					seen.push(node);
				}
			}
			if (unchecked?.length) {
				engine.wake();
			} else if (unchecked) {
				unchecked = null;
				this.setState({ nodes: seen });
			}
			this._placeIcons();
		};
		engine.runRenderLoop(this._frame);
	}

	stop(): void {
		if (this._frame) {
			this.props.editor.layout.preview.engine?.stopRenderLoop(this._frame);
		}
		this._camera?.onViewMatrixChangedObservable.remove(this._cameraObserver);
		this._frame = null;
		this._camera = null;
		this._elements.clear();
		this.setState({ nodes: [] });
	}

	override componentDidMount() {
		document.addEventListener("pointermove", this._letThroughToGizmo, true);
	}

	override componentWillUnmount() {
		document.removeEventListener("pointermove", this._letThroughToGizmo, true);
		this.stop();
	}

	override render() {
		return (
			<div hidden={this.props.hidden} className="pointer-events-none absolute inset-0 overflow-hidden">
				{this.state.nodes.map((node) => (
					<button
						key={node.id}
						type="button"
						aria-label={node.name}
						ref={(element) => void (element ? this._elements.set(node, element) : this._elements.delete(node))}
						className={`absolute top-0 left-0 size-[51px] rounded-lg opacity-0 transition-opacity duration-300 hover:bg-black/30 ${isNodeLocked(node) ? "" : "pointer-events-auto"}`}
						onPointerDown={(event) => {
							event.currentTarget.setPointerCapture(event.pointerId);
							// The right button opens the menu.
							this._press = event.button === 2 ? null : event.nativeEvent;
						}}
						onPointerMove={(event) => this._steerCamera(event.nativeEvent)}
						onLostPointerCapture={() => {
							this._press = null;
						}}
						onWheel={({ nativeEvent }) => this.props.editor.layout.preview.canvas?.dispatchEvent(new WheelEvent("wheel", nativeEvent))}
						onClick={(event) => {
							this._select(node, event.shiftKey);
							this.props.editor.layout.preview.takeKeyboard();
						}}
						onDoubleClick={() => this.props.editor.layout.preview.focusObject(node)}
						onContextMenu={(event) => {
							this._select(node, event.shiftKey);
							this.props.editor.layout.preview.setState({ rightClickedObject: getOwnFor(node) });
						}}
					>
						<KindIcon node={node} />
					</button>
				))}
			</div>
		);
	}

	/** New icons fade in. */
	override componentDidUpdate() {
		clearTimeout(this._fadeIn);
		this._fadeIn = setTimeout(() => {
			this._placeIcons();
			for (const [node, element] of this._elements) {
				element.style.opacity = node === this._held ? opacityOverGizmo : "1";
			}
		});
	}

	private _dimHeldIcon() {
		const { gizmo } = this.props.editor.layout.preview;
		const held = gizmo.currentGizmo && gizmo.attachedNode;
		if (held === this._held) {
			return;
		}
		for (const [node, opacity] of [
			[this._held, "1"],
			[held, opacityOverGizmo],
		] as const) {
			const element = node && this._elements.get(node);
			if (element) {
				element.style.opacity = opacity;
			}
		}
		this._held = held;
	}

	/** An icon lies over the handles of the gizmo, and must not keep the pointer from them. */
	private readonly _letThroughToGizmo = (event: PointerEvent) => {
		if (event.buttons === 0 && this._elements.size > 0) {
			const isHandle = this._held !== null && this.props.editor.layout.preview.gizmo._gizmosLayer.pointer.isHandleAt(event);
			for (const element of this._elements.values()) {
				element.style.pointerEvents = isHandle ? "none" : "";
			}
		}
	};

	/** A press that becomes a drag rotates the camera, as it does beside the icons. */
	private _steerCamera(event: PointerEvent) {
		const press = this._press;
		if (press && !isClick(press, event)) {
			this._press = null;
			this.props.editor.layout.preview.canvas?.dispatchEvent(new PointerEvent("pointerdown", press));
		}
	}

	private _select(pressed: Node, add: boolean) {
		const { editor } = this.props;
		const node = getOwnFor(pressed);
		selectObject(editor, node, { add });
		if (!add) {
			showCameraView(editor, node);
		}
	}

	/** Changes when the objects have moved on the page, even if the camera has not. */
	private _describeTransforms(objects: Node[]): string {
		const { engine, scene, canvas } = this.props.editor.layout.preview;
		let moves = 0;
		for (const node of objects) {
			node.getWorldMatrix();
			moves += node.worldVersion;
		}
		return [moves, canvas?.clientWidth, canvas?.clientHeight, engine?.getRenderWidth(), scene?.activeCamera?.fov].join();
	}

	private _isInView(position: Vector3, withOcclusion: boolean): boolean {
		const scene = this.props.editor.layout.preview.scene;
		const camera = scene?.activeCamera;
		if (!this._probe || !scene || !camera) {
			return false;
		}
		this._probe.position.copyFrom(position);
		this._probe.computeWorldMatrix(true);
		if (!camera.isInFrustum(this._probe)) {
			return false;
		}
		if (!withOcclusion) {
			return true;
		}
		const distance = Vector3.Distance(camera.globalPosition, position);
		const ray = new Ray(camera.globalPosition.clone(), position.subtract(camera.globalPosition).normalize(), distance);
		const hit = scene.pickWithRay(ray, (mesh) => isPickable(mesh) && camera.isInFrustum(mesh), isTriangleSeen);
		return !hit.hit || hit.distance >= distance - 1;
	}

	/** Between two updates, the icons follow the view in each frame without a React render. */
	private _placeIcons() {
		const { engine, scene, canvas } = this.props.editor.layout.preview;
		if (!engine || !scene || !canvas) {
			return;
		}
		const toPage = toCanvasPoint(engine, canvas);
		for (const node of this.state.nodes) {
			const element = this._elements.get(node);
			if (!element) {
				continue;
			}
			const position = getPosition(node);
			const isVisible = this._isInView(position, false);
			element.style.visibility = isVisible ? "visible" : "hidden";
			if (isVisible) {
				const { x, y } = toPage(projectVectorOnScreen(position, scene));
				element.style.transform = `translate(${x}px, ${y}px) translate(-50%, -50%)`;
			}
		}
	}
}

/** All that can have an icon. */
export function listWithIcons(scene: Scene | undefined): Node[] {
	if (!scene) {
		return [];
	}
	const objects = kinds.flatMap(({ viewportIcon, hasViewportIcon, list }) => {
		const all = (viewportIcon && list?.(scene)) || [];
		return hasViewportIcon ? all.filter((object) => hasViewportIcon(object)) : all;
	}) as Node[]; // with a position to show
	return objects.filter((object) => object !== scene.activeCamera);
}

export function KindIcon({ node }: { node: Node }) {
	const Icon = getKind(node)?.viewportIcon;
	return Icon && <Icon />;
}

const getPosition = (node: Node): Vector3 => node.getWorldMatrix().getTranslation();
