// Why a file can't be read, in words for the member who chose it.

export const notAWorkbook = (): Error => new Error('This file is not an XLSX workbook');
export const damaged = (): Error => new Error('Workbook is damaged');
export const tooLarge = (): Error => new Error('Workbook is too large');
