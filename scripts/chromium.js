// The browser of the journeys and the bench: the one that a setting names, one on the machine, or one installed now.
import { spawnSync } from "node:child_process";
import { accessSync, constants, existsSync } from "node:fs";
import { delimiter, join } from "node:path";
import { Failure, node, root, run } from "./project.js";

const names = ["chromium", "chromium-browser", "google-chrome-stable", "google-chrome", "chrome.exe", "msedge.exe"];
const places = [
  "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
  "/Applications/Chromium.app/Contents/MacOS/Chromium",
  "C:/Program Files/Google/Chrome/Application/chrome.exe",
  "C:/Program Files (x86)/Microsoft/Edge/Application/msedge.exe",
];

function isProgram(path) {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

const inPath = (name) =>
  (process.env.PATH ?? "")
    .split(delimiter)
    .map((folder) => join(folder, name))
    .find(isProgram);
const onThisMachine = () => names.map(inPath).find(Boolean) ?? places.find(isProgram);

/** Path of the browser that playwright-core has installed, if there is one. */
function ownBrowser() {
  const { stdout } = spawnSync(node, ["-p", "require('playwright-core').chromium.executablePath()"], {
    cwd: root,
    encoding: "utf8",
  });
  const path = stdout.trim();
  return path && existsSync(path) ? path : undefined;
}

const hasApt = () => process.getuid?.() === 0 && isProgram("/usr/bin/apt-get");

const installByApt = (...packages) =>
  run("apt-get", ["install", "-y", "-qq", "--no-install-recommends", ...packages], {
    env: { DEBIAN_FRONTEND: "noninteractive" },
    what: `Installing ${packages[0]}`,
  });

/**
 * The headless shell: a build of the browser for tests that needs less of the processor. Nothing if it is missing, or if a setting names the
 * browser.
 */
export function headlessShell() {
  if (process.env.ORBIVA_CHROMIUM) return undefined;
  const name = "chromium-headless-shell";
  const isOffered = () => spawnSync("apt-cache", ["show", name]).status === 0;
  if (!inPath(name) && hasApt() && isOffered()) installByApt(name);
  return inPath(name);
}

export function chromium() {
  const chosen = process.env.ORBIVA_CHROMIUM;
  if (chosen) {
    if (isProgram(chosen)) return chosen;
    throw new Failure(`ORBIVA_CHROMIUM names no program: ${chosen}`);
  }
  const present = onThisMachine() ?? ownBrowser();
  if (present) return present;

  console.log("Installing a browser for the journeys …");
  if (hasApt()) {
    run("apt-get", ["update", "-qq"], { what: "Reading the package lists" });
    installByApt("chromium", "fonts-liberation");
  } else {
    run(node, ["node_modules/playwright-core/cli.js", "install", "chromium"], { what: "Installing Chromium" });
  }
  const installed = onThisMachine() ?? ownBrowser();
  if (!installed) throw new Failure("No Chromium was found or could be installed; name one in ORBIVA_CHROMIUM.");
  return installed;
}
