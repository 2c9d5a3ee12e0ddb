/** A plain cover over the canvas while a game is loading. */
export class LoadingScreen {
	private _element: HTMLElement | null = null;

	show(over: HTMLElement | null): void {
		// A cover that is already up stays as it is, so repeated calls never stack two. A canvas
		// without a parent gets none, since the cover is added beside it.
		if (this._element || !over?.parentElement) {
			return;
		}
		this._element = document.createElement("div");
		this._element.textContent = "Loading…";
		this._element.style.cssText =
			"position:absolute;inset:0;display:grid;place-items:center;background:#111;color:#ddd;font:16px sans-serif;pointer-events:none";
		over.parentElement.append(this._element);
	}

	hide(): void {
		this._element?.remove();
		this._element = null;
	}
}
