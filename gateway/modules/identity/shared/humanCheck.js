// Stands in for the human-verification service and offers what the client uses of it: a box to tick.
(() => {
  // Widgets by the id that `render` hands out; an entry stays until `remove`, so `reset` can draw
  // it again.
  const widgets = new Map();

  async function pass(widget) {
    const { box, options } = widget;
    // Locks the box while the request runs, so that a second click cannot ask for another token.
    box.disabled = true;
    box.parentElement.ariaBusy = "true";
    try {
      const answer = await fetch("/api/public/human-check", { method: "POST", body: "{}" });
      if (!answer.ok) throw new Error(`${answer.status}`);
      options.callback?.((await answer.json()).token);
      box.parentElement.ariaBusy = null;
    } catch {
      // Draws a fresh, unticked box before reporting the error, since the old one is still
      // disabled. An exception thrown by the caller's `callback` ends up here too.
      draw(widget);
      options["error-callback"]?.();
    }
  }

  function draw(widget) {
    const label = document.createElement("label");
    label.style.cssText =
      "display:flex;align-items:center;gap:10px;padding:12px 14px;border:1px solid var(--line-strong,#8a96a2);border-radius:6px;cursor:pointer";
    widget.box = Object.assign(document.createElement("input"), { type: "checkbox" });
    widget.box.style.cssText = "width:20px;height:20px;margin:0;accent-color:var(--accent,#0f766e)";
    widget.box.addEventListener("change", () => pass(widget));
    label.append(widget.box, "Sou uma pessoa");
    widget.container.replaceChildren(label);
  }

  window.turnstile = {
    render(container, options) {
      const id = `check-${widgets.size + 1}`;
      const widget = { container, options };
      widgets.set(id, widget);
      draw(widget);
      return id;
    },
    // After a success the box stays ticked and disabled, so a form that needs another token has to
    // call this. An unknown id does nothing.
    reset: (id) => widgets.has(id) && draw(widgets.get(id)),
    remove(id) {
      widgets.get(id)?.container.replaceChildren();
      widgets.delete(id);
    },
  };
})();
