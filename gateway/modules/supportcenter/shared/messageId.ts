import { randomBytes } from "node:crypto";

let lastTime = 0;
let inTurn = 0;

/** An id that sorts by time, so that the messages of merged conversations are in order. */
export function messageId(time = Date.now()): string {
  inTurn = time === lastTime ? (inTurn + 1) % 0x10000 : 0;
  lastTime = time;
  return time.toString(16).padStart(12, "0") + inTurn.toString(16).padStart(4, "0") + randomBytes(4).toString("hex");
}
