import { startGame } from "./start-game";

startGame(document.getElementById("game") as HTMLCanvasElement);
