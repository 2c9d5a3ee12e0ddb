import { FreeCamera, type PlainRecord, RegisterNodeType, type Scene, Vector3 } from "korvale";
import { isDomTextInputFocused } from "../../tools/dom.ts";
import { EditorFreeCameraPanInput } from "./pan-input.ts";

/** Local-storage key of the user's own keys and pan speed. */
const preferencesKey = "editor-camera-controls";

/** A list of key codes for each direction, and the physical key at that position on a QWERTY keyboard. */
export const flightKeys = {
	keysUp: { text: "Forward", code: 87, key: "KeyW" },
	keysDown: { text: "Backward", code: 83, key: "KeyS" },
	keysLeft: { text: "Left", code: 65, key: "KeyA" },
	keysRight: { text: "Right", code: 68, key: "KeyD" },
	keysUpward: { text: "Up", code: 69, key: "KeyE" },
	keysDownward: { text: "Down", code: 81, key: "KeyQ" },
} as const;

type KeyList = keyof typeof flightKeys;
export const keyListNames = Object.keys(flightKeys) as KeyList[];

type Preferences = Partial<Record<KeyList, number[]> & { panSensitivityMultiplier: number }>;

/** Those that this window has last applied. Another one may have stored others since. */
let applied: Preferences = {};

/** The character of each physical key; some browsers don't provide this. */
interface KeyboardWithLayout {
	keyboard?: { getLayoutMap(): Promise<Map<string, string>> };
}

/**
 * The camera with which the user flies through the edited scene. It is part of the editor: saved with the scene's settings, but
 * never exported. Shift slows it down; while Ctrl or Meta is held, keys and pointer belong to commands.
 */
export class EditorCamera extends FreeCamera {
	// Not enumerable, since the prompt for new animation tracks lists a camera's fields.
	declare readonly _panInput: EditorFreeCameraPanInput;
	/** The speed to restore when Shift is released. */
	declare _savedSpeed: number | null;
	declare _isControlDown: boolean;
	declare private readonly _listening: AbortController;

	constructor(name: string, position: Vector3, scene: Scene, setActiveIfNone?: boolean) {
		super(name, position, scene, setActiveIfNone);
		// A large level is visible as a whole. With more, the inspector could no longer drag the range of lights precisely.
		this.maxZ = 100_000;
		const listening = new AbortController();
		Object.defineProperties(this, {
			_panInput: { value: new EditorFreeCameraPanInput() },
			_savedSpeed: { value: null, writable: true },
			_isControlDown: { value: false, writable: true },
			_listening: { value: listening },
		});
		this._setDefaultKeys();
		this.inputs.addMouseWheel();

		// Scenes are also read where there is no window.
		const { window } = globalThis;
		window?.addEventListener("keydown", (event) => this._onKeyDown(event), { signal: listening.signal });
		window?.addEventListener("keyup", (event) => this._onKeyUp(event), { signal: listening.signal });
		// If a key is released in another window, this one doesn't get the event.
		window?.addEventListener("blur", () => this._releaseModifiers(), { signal: listening.signal });
	}

	override getClassName(): string {
		return "EditorCamera";
	}

	get panSensitivityMultiplier(): number {
		return this._panInput.panSensitivityMultiplier;
	}

	set panSensitivityMultiplier(value: number) {
		this._panInput.panSensitivityMultiplier = value;
	}

	override attachControl(noPreventDefault?: boolean): void {
		super.attachControl(noPreventDefault);
		this._isControlDown = false;
		this.inputs.add(this._panInput);
	}

	override detachControl(): void {
		super.detachControl();
		this._isControlDown = false;
	}

	/** Applies the keys and the pan speed that the user chose. */
	configureFromPreferences(): void {
		const preferences = readPreferences();
		if (keyListNames.every((name) => preferences[name])) {
			for (const name of keyListNames) {
				this[name] = preferences[name]!;
			}
		} else {
			this._setLayoutKeys();
		}
		this.panSensitivityMultiplier = preferences.panSensitivityMultiplier ?? this.panSensitivityMultiplier;
		applied = this._getPreferences();
	}

	/** Keeps the keys and the pan speed for all scenes, as far as they were changed here. Throws when the store refuses. */
	saveToPreferences(): void {
		const present = this._getPreferences();
		const isChanged = ([name, value]: [string, unknown]) => String(value) !== String(applied[name as KeyList]);
		const changed = Object.fromEntries(Object.entries(present).filter(isChanged));
		localStorage.setItem(preferencesKey, JSON.stringify({ ...present, ...readPreferences(), ...changed }));
		applied = present;
	}

	private _getPreferences(): Preferences {
		const keys = Object.fromEntries(keyListNames.map((name) => [name, this[name]]));
		return { ...keys, panSensitivityMultiplier: this.panSensitivityMultiplier };
	}

	/** Keys are settings of the user, not of the scene. A save while Shift is held must not store the slow speed. */
	override serialize(record?: PlainRecord): PlainRecord {
		const saved = super.serialize(record);
		for (const name of keyListNames) {
			delete saved[name];
		}
		saved.speed = this._savedSpeed ?? this.speed;
		return saved;
	}

	override dispose(doNotRecurse?: boolean, disposeMaterialAndTextures?: boolean): void {
		super.dispose(doNotRecurse, disposeMaterialAndTextures);
		this._listening.abort();
	}

	private _setDefaultKeys() {
		for (const name of keyListNames) {
			this[name] = [flightKeys[name].code];
		}
	}

	/** Uses the keys at the positions of W, A, S and D, whatever the keyboard layout. */
	private _setLayoutKeys() {
		this._setDefaultKeys();
		(globalThis.navigator as KeyboardWithLayout | undefined)?.keyboard
			?.getLayoutMap()
			.then((layout) => {
				for (const name of keyListNames) {
					const character = layout.get(flightKeys[name].key)?.toUpperCase();
					if (character) {
						applied[name] = this[name] = [character.charCodeAt(0)];
					}
				}
			})
			.catch(() => {}); // the common layout stays
	}

	private _onKeyDown(event: KeyboardEvent) {
		if ((event.ctrlKey || event.metaKey) && this.isAttached && !this._isControlDown) {
			this._isControlDown = true;
			this.inputs.detachElement();
		} else if (event.key === "Shift" && this._savedSpeed === null && !isDomTextInputFocused()) {
			this._savedSpeed = this.speed;
			this.speed *= 0.1;
		}
	}

	private _onKeyUp(event: KeyboardEvent) {
		if (!event.ctrlKey && !event.metaKey && this._isControlDown) {
			this._resumeInputs();
		} else if (event.key === "Shift") {
			this._restoreSpeed();
		}
	}

	private _releaseModifiers() {
		this._resumeInputs();
		this._restoreSpeed();
	}

	private _resumeInputs() {
		if (this._isControlDown && this.isAttached) {
			this._isControlDown = false;
			this.inputs.attachElement();
		}
	}

	private _restoreSpeed() {
		if (this._savedSpeed !== null) {
			this.speed = this._savedSpeed;
			this._savedSpeed = null;
		}
	}
}

function readPreferences(): Preferences {
	try {
		const stored: unknown = JSON.parse(localStorage.getItem(preferencesKey) ?? "null");
		return typeof stored === "object" && stored !== null ? stored : {};
	} catch {
		return {};
	}
}

declare module "../../tools/guards/own-kinds.ts" {
	interface OwnKinds {
		EditorCamera: EditorCamera;
	}
}

RegisterNodeType("EditorCamera", (name, scene) => new EditorCamera(name, Vector3.Zero(), scene));
