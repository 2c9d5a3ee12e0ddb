import { Observable, RegisterClass } from "korvale";
import { Container } from "./container.ts";

const clicks = Symbol("clicks");

/** A surface that tells when it is clicked. Put a text or an image into it. */
export class Button extends Container {
	override background = "#3b3b46";
	override cornerRadius = 6;
	override padding = 10;
	[clicks] = new Observable<Button>();

	override getClassName(): string {
		return "Button";
	}

	get onClickObservable(): Observable<Button> {
		return this[clicks];
	}

	override get answersClicks(): boolean {
		return true;
	}

	override dispose(): void {
		this[clicks].clear();
		super.dispose();
	}
}

RegisterClass("KORVALE.GUI.Button", Button);
