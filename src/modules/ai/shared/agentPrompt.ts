import type { AgentJson } from "#schema/ai/agent/agent_pb.js";
import { agentTones } from "./agentFields.ts";

const shown = (value: unknown): string =>
  (Array.isArray(value)
    ? value.join(", ")
    : typeof value === "string" || typeof value === "number"
      ? String(value)
      : ""
  ).trim();

/** The template with the agent's own texts in place of "{companyName}" and its like. A line without any of its texts is left out. */
export function fillPrompt(template: string, agent: AgentJson): string {
  const lines = template.split("\n").flatMap((line) => {
    let [places, filled] = [0, 0];
    const written = line.replace(/\{(\w+)\}/g, (_, name: string) => {
      const text = shown((agent as Record<string, unknown>)[name]);
      const value = name === "toneOfVoice" ? (agentTones.find((tone) => tone.value === text)?.text ?? text) : text;
      places++;
      if (value) filled++;
      return value;
    });
    return places > 0 && filled === 0 ? [] : [written.trimEnd()];
  });
  return lines
    .join("\n")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
}
