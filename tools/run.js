import { spawn } from "node:child_process";
import { delimiter, join } from "node:path";

const projectFolder = join(import.meta.dirname, "..");
const PATH = [join(projectFolder, "node_modules/.bin"), process.env.PATH].join(delimiter);

/**
 * Runs a command line, also of a program that came with the packages, and collects what it prints.
 *
 * @param {string} commandLine
 * @returns {Promise<{ hasSucceeded: boolean; output: string }>}
 */
export function run(commandLine) {
  return new Promise((resolve) => {
    const program = spawn(commandLine, {
      shell: true,
      cwd: projectFolder,
      env: { ...process.env, PATH },
      stdio: ["ignore", "pipe", "pipe"],
    });

    let output = "";
    program.stdout.on("data", (text) => (output += text));
    program.stderr.on("data", (text) => (output += text));
    program.on("close", (code) => resolve({ hasSucceeded: code === 0, output }));
  });
}
