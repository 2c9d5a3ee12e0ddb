import { onCleanup, onMount } from "solid-js";
import { startGame } from "./start-game";

export function App() {
	let canvas!: HTMLCanvasElement;
	onMount(() => onCleanup(startGame(canvas)));
	return <canvas ref={canvas} />;
}
