// @vitest-environment happy-dom
import { flushPromises, mount } from "@vue/test-utils";
import { afterEach, describe, expect, it, vi } from "vitest";
import { useDashboard } from "@/core/dashboard/useDashboard";
import Alert from "./Alert.vue";
import AlertBlock from "./AlertBlock.vue";
import DashboardFrame from "./DashboardFrame.vue";
import Stepper from "./Stepper.vue";

// Fake timers would otherwise stay on for the later tests, which wait for real promises.
afterEach(() => void vi.useRealTimers());

describe("Alert", () => {
  it("closes by itself, once, and stays closed", async () => {
    vi.useFakeTimers();
    const alert = mount(Alert, { props: { time: 3000, closeable: true, title: "Salvo" } });
    vi.advanceTimersByTime(2999);
    expect(alert.emitted("close")).toBeUndefined();
    // Closed by hand at 2999 ms, just before its own time of 3000; the timer that then runs out
    // must not emit a second "close".
    await alert.find("button").trigger("click");
    vi.advanceTimersByTime(5000);
    expect(alert.emitted("close")).toHaveLength(1);
    expect(alert.text()).toBe("");
  });

  it("lists messages by kind, and nothing for empty lists", () => {
    const texts = (props: object) =>
      mount(AlertBlock, { props })
        .findAll(".f-alert")
        .map((alert) => alert.text());
    // The order is success, errors, info, whatever the order of the props, and the messages of one
    // kind share one alert.
    expect(texts({ info: ["c"], errors: ["b", "b2"], success: ["a"] })).toEqual(["- a", "- b- b2", "- c"]);
    expect(texts({ showDivider: true, success: [] })).toEqual([]);
  });
});

describe("Stepper", () => {
  it.each([
    [false, [[0], [1]]],
    [true, undefined],
  ])("goes back to past steps only (disabled: %s)", async (disabled, clicks) => {
    // With step 2 current, only 0 and 1 lie in the past. When disabled, the expected value is
    // undefined rather than an empty list, because `emitted` has no entry for an event that never
    // fired.
    const stepper = mount(Stepper, { props: { steps: ["A", "B", "C", "D"], currentStep: 2, disabled } });
    for (const step of stepper.findAll("button")) await step.trigger("click");
    expect(stepper.emitted("step-click")).toEqual(clicks);
  });
});

describe("DashboardFrame", () => {
  it("never says that there is nothing after a failed load, nor while that is tried again", async () => {
    vi.spyOn(console, "error").mockImplementation(() => {});
    // Each load adds its own pending promise, so the test decides when and how every attempt ends.
    const answers: PromiseWithResolvers<string[]>[] = [];
    const dashboard = useDashboard(() => (answers.push(Promise.withResolvers()), answers.at(-1)!.promise), []);
    const frame = mount(DashboardFrame, {
      props: { dashboard },
      slots: { default: "Nenhuma venda" },
      attachTo: document.body,
    });
    // The slot's text counts as a claim only while it can be seen, so visibility is checked rather
    // than existence.
    const claims = () => frame.find(".dash__panels").isVisible();
    void dashboard.load();
    answers[0]!.reject(new Error("down"));
    await flushPromises();
    expect([claims(), frame.find("[role=alert]").exists()]).toEqual([false, true]);
    await frame.find("[role=alert] button").trigger("click");
    // The second load has begun but is still pending: the failure must not give way to "Nenhuma
    // venda" yet.
    expect([answers.length, claims()]).toEqual([2, false]);
    // Only a successful empty answer proves that there is nothing.
    answers[1]!.resolve([]);
    await flushPromises();
    expect([claims(), frame.find("[role=alert]").exists()]).toEqual([true, false]);
    frame.unmount();
  });
});
