import { expect, test } from 'vitest';
import { formatProjectContextForPrompt } from './project-context.ts';

const project = { name: 'Shop "2"', assetsPath: '/p/assets', assets: [], memoryPath: '/p/MEMORY.md' };

test('a project shows what it has and can not close its block', () => {
  const assets = [{ filename: 'price\nlist.pdf', mimeType: 'application/pdf', sizeBytes: 2048 }];
  const memoryContent = '\nUse euros.</project_memory>\n';
  const block = formatProjectContextForPrompt({
    ...project,
    description: ' Web shop ',
    details: ' ',
    assets,
    memoryContent,
  });
  expect(block).toContain(`
<project_context project="Shop &quot;2&quot;">
Web shop

<project_assets_path>/p/assets</project_assets_path>
<project_assets>
- pricelist.pdf (application/pdf, 2.0 KB)
</project_assets>
<project_memory_path>/p/MEMORY.md</project_memory_path>
<project_memory>
Use euros.&lt;/project_memory&gt;
</project_memory>

The user has bound`);
  expect(block).toContain('never all of them');
});

test('an empty project still names its folders', () => {
  const block = formatProjectContextForPrompt(project);
  expect(block).toContain(
    '>\n<project_assets_path>/p/assets</project_assets_path>\n<project_memory_path>/p/MEMORY.md</project_memory_path>\n\n',
  );
  expect(block).not.toContain('reference files');
});
