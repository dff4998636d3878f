// @vitest-environment happy-dom
import { flushPromises, mount } from "@vue/test-utils";
import { createPinia } from "pinia";
import { describe, expect, it, vi } from "vitest";
import { defineComponent, h, ref } from "vue";
import { createMemoryHistory, createRouter } from "vue-router";
import { errorRecord } from "@/core/services/errors";
import ErrorBoundary from "./ErrorBoundary.vue";
import { useAlertStore } from "@/core/stores/alert";

/**
 * Mounts the boundary around a screen given as its default slot. The alert store comes from the
 * same Pinia that the mounted tree uses, so a test reads the very alert that the boundary raised.
 */
function draw(screen: ReturnType<typeof defineComponent>) {
  const router = createRouter({ history: createMemoryHistory(), routes: [{ path: "/", component: {} }] });
  const pinia = createPinia();
  const wrapper = mount(ErrorBoundary, { slots: { default: () => h(screen) }, global: { plugins: [pinia, router] } });
  return { wrapper, alert: useAlertStore(pinia) };
}

describe("error boundary", () => {
  it.each([
    [errorRecord("Sem estoque", { code: "X" }), "Sem estoque"],
    [{ code: 5 }, "Não foi possível concluir a operação."],
  ])("tells what a failed call says, and the screen stays", async (failure, message) => {
    // The handler returns its promise, so Vue sees the rejection and passes it up to the boundary.
    // A promise merely started there would escape as an unhandled rejection.
    const { wrapper, alert } = draw(
      defineComponent(() => () => h("button", { onClick: () => Promise.reject(failure) }, "Salvar")),
    );
    await wrapper.find("button").trigger("click");
    await flushPromises();
    expect(alert).toMatchObject({ visible: true, title: "Atenção", message, messageType: "error" });
    expect(wrapper.text()).toBe("Salvar");
  });

  it("offers another try for a screen that could not be drawn", async () => {
    const log = vi.spyOn(console, "error").mockImplementation(() => undefined);
    const isBroken = ref(true);
    const { wrapper, alert } = draw(
      defineComponent(() => {
        // Vue does not track what setup reads, so setting the ref to false redraws nothing by
        // itself. The screen comes back only when the click makes the boundary draw it anew.
        if (isBroken.value) throw new TypeError("x is undefined");
        return () => h("p", "Tela");
      }),
    );
    await flushPromises();
    expect(wrapper.text()).toContain("Algo deu errado nesta tela");
    expect(log).toHaveBeenCalledWith("[ErrorBoundary]", expect.any(TypeError));
    isBroken.value = false;
    await wrapper.find("button").trigger("click");
    // This failure was told in the screen's place, so no alert may have opened too.
    expect([wrapper.text(), alert.visible]).toEqual(["Tela", false]);
  });
});
