import { computed, reactive, type Ref, useAttrs } from "vue";
import { cssLength } from "../lengths";
import type { FieldData } from "./useFieldValue";
import type { FieldProps } from "./useFormField";
import { entriesOf } from "./validation";

interface Shown {
  data: FieldData;
  isReadOnly: Ref<boolean>;
  isDisabled: Ref<boolean>;
  isWrong: Ref<boolean>;
  keys: { keyup: (event: KeyboardEvent) => void; keypress: (event: KeyboardEvent) => void };
}

/** Attributes for the frame around an editor, and for the editor itself. */
export function useFieldAttributes(props: FieldProps, { data, isReadOnly, isDisabled, isWrong, keys }: Shown) {
  const attrs = useAttrs();
  const isRequired = computed(() =>
    entriesOf(props.validations).some((rule) => rule.required || rule.type === "required"),
  );
  const errorId = `${data.id}-error`;

  return reactive({
    isRequired,
    inputStyle: computed(() => ({ width: cssLength(props.width), height: cssLength(props.height) })),
    /** Attributes of the frame. */
    frame: computed(() => ({
      class: attrs.class,
      style: [{ width: cssLength(props.width) }, attrs.style as object],
      inputId: data.id,
      errorId,
      caption: props.caption,
      isRequired: isRequired.value,
      helpTitle: props.helpTitle,
      helpMessage: props.helpMessage,
      messages: data.validationMsg,
      // No warning while the user types, since half a value is always doubtful.
      warning: data.isFocused ? "" : props.warning,
      wrong: isWrong.value,
      visible: props.visible !== false,
    })),
    /** Attributes of the editor: its accessible name, its state, and all that the control does not declare. */
    editor: computed(() => {
      const { class: _class, style: _style, ...others } = attrs;
      return {
        ...others,
        id: data.id,
        disabled: isDisabled.value,
        readonly: isReadOnly.value,
        "aria-description": props.helpMessage,
        "aria-required": isRequired.value || undefined,
        "aria-invalid": isWrong.value || undefined,
        "aria-describedby": data.validationMsg.length ? errorId : undefined,
        onKeyup: keys.keyup,
        onKeypress: keys.keypress,
      };
    }),
  });
}
