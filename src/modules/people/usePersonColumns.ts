import { shallowRef } from "vue";
import { CustomFieldService } from "@/modules/customFields/shared/CustomFieldService";
import { customColumns, personColumns } from "@/modules/people/shared/columns";

/** The columns of files with people; the company's own fields follow when they are here. */
export function usePersonColumns() {
  const columns = shallowRef(personColumns);
  new CustomFieldService()
    .fieldsOf("person")
    .then((fields) => (columns.value = [...personColumns, ...customColumns(fields)]))
    .catch((error) => console.error("Campos personalizados não carregados:", error));
  return columns;
}
