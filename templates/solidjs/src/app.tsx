import { onCleanup, onMount } from "solid-js";
import { startGame } from "./start-game";

export function App() {
	let canvas!: HTMLCanvasElement;
	// The game begins with assets/example.scene, whichever scene is open in the editor. For another one, write its name here.
	onMount(() => onCleanup(startGame(canvas, "example")));
	return <canvas ref={canvas} />;
}
