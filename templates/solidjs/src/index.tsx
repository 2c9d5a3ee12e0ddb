/*
 * Draws the app into the page's element with the id "root".
 */
import { render } from "solid-js/web";
import { App } from "./app";

render(() => <App />, document.getElementById("root")!);
