import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  controlledDocumentMime,
  declaredTypeOf,
  nameToSave,
  validateJSONDocument,
} from '../../public/documents/controlled-document-mime.js';

const XLSX = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet';

test("a file's type follows its extension when the declared type doesn't contradict it", () => {
  for (const [name, declared, expected] of [
    ['Report.JSON', 'text/plain; charset=utf-8', 'application/json'],
    ['photo.jpg', 'image/pjpeg', 'image/jpeg'],
    ['minutes.v2.pdf', '', 'application/pdf'],
    ['picture.webp', 'Application/Octet-Stream', 'image/webp'],
    ['sheet.xlsx', 'application/zip', XLSX],
  ] as const) {
    assert.equal(controlledDocumentMime(name, declared), expected, name);
  }
  for (const [name, declared, message] of [
    [' ', '', 'Document file name required'],
    ['a\0.pdf', '', 'Document file name required'],
    ['notes.txt', 'text/plain', 'Unsupported document extension: txt'],
    ['constructor', '', 'Unsupported document extension: constructor'],
    ['scan.pdf', 'image/png', 'Document extension and file type disagree'],
    ['sheet.xlsx', 'text/csv', 'Unsupported declared document type for .xlsx: text/csv'],
    ['scan.pdf', 'application/zip', 'Unsupported declared document type for .pdf: application/zip'],
  ] as const) {
    assert.throws(() => controlledDocumentMime(name, declared), { message });
  }
});

test('a device’s own names for office files don’t keep them out', () => {
  for (const type of ['application/vnd.ms-office', 'application/x-zip-compressed', XLSX]) {
    assert.equal(controlledDocumentMime('Budget.xlsx', declaredTypeOf({ type })), XLSX);
  }
  assert.throws(() => controlledDocumentMime('scan.pdf', declaredTypeOf({ type: 'image/png' })));
});

test('no document is saved under the name of a program', () => {
  for (const [name, mime, expected] of [
    ['Invoice.exe', 'application/pdf', 'Invoice.exe.pdf'],
    ['Photo', 'image/jpeg', 'Photo.jpg'],
    ['Photo.JPEG', 'image/jpeg', 'Photo.JPEG'],
  ] as const) {
    assert.equal(nameToSave({ name, mime }), expected);
  }
});

test('a JSON file must be readable as JSON', () => {
  const check = (bytes: Uint8Array, type = 'application/json') =>
    validateJSONDocument('data.json', type, bytes);
  const text = (value: string) => new TextEncoder().encode(value);
  const limit = 12 * 1024 * 1024;

  check(text('\ufeff{"a":1}'));
  check(text('not JSON'), 'application/pdf');
  check(text(`"${'a'.repeat(limit - 2)}"`));
  for (const [bytes, message] of [
    [text(`"${'a'.repeat(limit - 1)}"`), 'JSON document exceeds 12 MB'],
    [Uint8Array.of(0x22, 0xff, 0x22), 'JSON document must contain valid UTF-8 text'],
    [text('{"a":1'), 'Selected .json file is not valid JSON'],
    [text('\ufeff\ufeff1'), 'Selected .json file is not valid JSON'],
  ] as const) {
    assert.throws(() => check(bytes), { message });
  }
});
