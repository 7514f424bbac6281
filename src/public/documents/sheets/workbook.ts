// Reads and writes XLSX workbooks, as far as one sheet of texts and formulas needs it. A workbook
// is a ZIP archive of XML files, and one that a member imports may have been made to do harm:
// nothing in it is believed about its own size.

export { readWorkbook } from './workbook/read.js';
export { writeWorkbook } from './workbook/write.js';
