// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { OnceKey } from "@/core/services/once";
import { useSiteCall } from "./useSiteCall";

/**
 * Always refuses, so a test that gets as far as the microphone still opens no device.
 */
const getUserMedia = vi.fn(() => Promise.reject(new Error()));

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("RTCPeerConnection", class {});
  vi.stubGlobal("navigator", { mediaDevices: { getUserMedia } });
});
afterEach(() => void vi.unstubAllGlobals());

it("a call whose answer is lost rings once, and goes on", async () => {
  const keys = new Set<string>();
  // Plays a server whose first answer to a key is lost: the request is noted, yet the caller gets
  // NO_RESPONSE. The same key sent again brings the call.
  const act = vi.fn((_action: string, _more?: object, once?: OnceKey) => {
    const isNew = !keys.has(once!.id);
    keys.add(once!.id);
    return isNew ? Promise.reject({ code: "NO_RESPONSE" }) : Promise.resolve({ call: { callId: "1" } });
  });
  const { call, start } = useSiteCall(() => act);
  void start("audio");
  await vi.advanceTimersByTimeAsync(4000);
  // One key in the set means that the retry reused the first one; a new key for each try would
  // have counted as a second call.
  expect([call.id, call.status, keys.size]).toEqual(["1", "ringing-out", 1]);
});

it("whoever hangs up before the call is connected keeps his microphone closed", async () => {
  // Held outside the promise, so that the test itself decides when the server answers "accept".
  let answer: (value: object) => void = () => undefined;
  const act = (action: string) =>
    action === "accept" ? new Promise<object>((done) => (answer = done)) : Promise.resolve({});
  const { accept, end, take } = useSiteCall(() => act);
  take("call_ring", { call_id: "1", kind: "audio" });
  void accept();
  // Ends the call while accept() still waits; the answer on the next line then comes too late and
  // must not lead to open().
  await end();
  answer({});
  await vi.advanceTimersByTimeAsync(10);
  expect(getUserMedia).not.toHaveBeenCalled();
});
