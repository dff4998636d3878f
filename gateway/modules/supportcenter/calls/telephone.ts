/** The simulated telephone network: the page "/telefone" receives calls of the company, and makes some. */
import { randomUUID } from "node:crypto";
import { channelAddress } from "../../../../src/core/realtime/channels.ts";
import { invalid, Refusal } from "../../../core/errors.ts";
import { presence, publish } from "../../../core/realtime.ts";
import { telephones } from "./calls.ts";

/** A secret with which the page "/telefone" identifies itself, new after each start. */
export const PASS = randomUUID();
export const TELEPHONE_PATH = "/telefone";
export const telephoneAddress = channelAddress("played-telephone", { pass: PASS });

const PATIENCE = 6000;
const waiting = new Map<string, (sdp: string) => void>();

telephones.tell = (line, event, data = {}) => publish(telephoneAddress, event, { line, ...data });

/** Whether the page "/telefone" is open; replaced in tests. */
export const telephone = {
  isOpen: (): boolean => presence(telephoneAddress).length > 0,
  send: (event: string, data: object): void => publish(telephoneAddress, event, data),
};

/** Sends the browser's WebRTC offer to the telephone, and waits for its answer. */
export function askTelephone(
  event: "dial" | "answered",
  data: { line: string; sdp: string; number?: string; company?: string },
): Promise<string> {
  if (!telephone.isOpen())
    throw invalid(
      `Ninguém pode atender: o telefone de demonstração está fechado. Abra a página ${TELEPHONE_PATH} nesta máquina.`,
      "phone",
    );
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      waiting.delete(data.line);
      telephones.tell(data.line, "over");
      reject(new Refusal(504, "NO_ANSWER", "A linha telefônica não respondeu. Tente ligar de novo."));
    }, PATIENCE);
    waiting.set(data.line, (sdp) => {
      clearTimeout(timer);
      waiting.delete(data.line);
      resolve(sdp);
    });
    telephone.send(event, data);
  });
}

/** Takes the telephone's answer. Only the first one counts, since the page may be open twice. */
export function takeAnswer(line: string, sdp: string): boolean {
  const take = waiting.get(line);
  take?.(sdp);
  return take !== undefined;
}
