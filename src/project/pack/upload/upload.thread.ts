import { parentPort } from "node:worker_threads";
import { readBytes } from "desktop-shell/worker";
import { type UploadRequest, uploadProject } from "./upload-project.ts";

// The credentials of a project's storage never leave this thread.

parentPort?.once("message", (request: UploadRequest) => uploadProject(request, readBytes, (progress) => parentPort!.postMessage(progress)));
