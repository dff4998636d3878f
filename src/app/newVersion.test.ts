// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import { $confirm, $notify } from "@/core/dialogs";
import { followNewVersions } from "./newVersion";

vi.mock("@/core/dialogs", () => ({ $confirm: vi.fn(), $notify: vi.fn() }));
const reload = vi.spyOn(location, "reload").mockImplementation(() => {});
// Called once for the whole file, since each call adds another listener.
followNewVersions();

const missFile = () => dispatchEvent(new Event("vite:preloadError"));

afterEach(() => vi.unstubAllGlobals());

it("asks once before it reloads an old page, and only the user decides", async () => {
  vi.stubGlobal("fetch", async () => ({ ok: true }));
  // The first question is refused and the second accepted.
  vi.mocked($confirm).mockRejectedValueOnce("cancel").mockResolvedValueOnce("confirm");
  missFile();
  // This event comes while the first still waits for `fetch`, so `isAsking` turns it away.
  missFile();
  await vi.waitFor(() => expect($confirm).toHaveBeenCalledOnce());
  expect(reload).not.toHaveBeenCalled();
  // A new question is possible only because `isAsking` is false again after the refusal.
  missFile();
  await vi.waitFor(() => expect(reload).toHaveBeenCalledOnce());
});

it("speaks of the connection when the server does not answer", async () => {
  // A rejected `fetch` counts as offline, just like an answer that is not ok.
  vi.stubGlobal("fetch", () => Promise.reject(new TypeError("offline")));
  missFile();
  await vi.waitFor(() => expect($notify).toHaveBeenCalledWith(expect.stringContaining("conexão"), "error"));
});
