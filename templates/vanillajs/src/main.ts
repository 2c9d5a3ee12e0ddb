import { startGame } from "./start-game";

// The game begins with assets/example.scene, whichever scene is open in the editor. For another one, write its name here.
startGame(document.getElementById("game") as HTMLCanvasElement, "example");
