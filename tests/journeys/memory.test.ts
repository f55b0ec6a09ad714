/*
 * Follows one answer of the assistant into the project's memory and through its whole life there:
 * shortened, saved, edited and deleted. The service's answer is scripted first, because its length
 * is what makes the dialog ask for a cut.
 */
import { expect, it } from 'vitest'
import { startApplication } from '../support/application.ts'
import { controlOf } from '../support/generation.ts'
import { addProject, signIn } from '../support/user.ts'

it("takes a statement of the chat into the project's memory, where it is edited and deleted", async () => {
  const app = await startApplication({ assistant: true })
  await signIn(app)
  await addProject(app)
  const { page } = app
  const panel = page.getByRole('complementary', { name: '助手' })
  // The two clauses have 9 characters with their punctuation, and 800 more follow, so 809 in all.
  // The dialog below asks for 9 to go, which leaves 800.
  await controlOf(app).script([{ answer: `主角怕水，也怕黑。${'海'.repeat(800)}` }])
  await panel.locator('textarea').fill('主角怕什么？')
  await panel.locator('textarea').press('Enter')
  await panel.getByRole('button', { name: '复制回答' }).waitFor()

  await panel.locator('.chat-turn').getByRole('button', { name: '保存到项目记忆' }).click()
  const dialog = page.getByRole('dialog', { name: '保存到项目记忆' })
  await dialog.getByText('还需要删去 9 个').waitFor()
  await app.screenshot('memory-promoting')
  await dialog.getByRole('textbox').fill('主角怕水，也怕黑。')
  await dialog.getByRole('button', { name: '保存' }).click()
  // The settings are opened only after this dialog has gone, so that it cannot cover their button.
  await dialog.waitFor({ state: 'detached' })

  await page.getByRole('button', { name: '设置', exact: true }).click()
  const settings = page.getByRole('dialog', { name: '设置' })
  await settings.getByRole('button', { name: '记忆' }).click()
  await settings.getByRole('button', { name: '编辑：主角怕水，也怕黑。' }).click()
  const editing = page.getByRole('dialog', { name: '编辑记忆' })
  await editing.getByRole('textbox').fill('主角只怕水。')
  await editing.getByRole('button', { name: '保存' }).click()
  await settings.getByText('主角只怕水。').waitFor()
  await app.screenshot('memory-settings')
  // The buttons of an entry carry its text in their names, so the edited statement has to be used
  // here; the old name would find nothing.
  await settings.getByRole('button', { name: '删除：主角只怕水。' }).click()
  await page.getByRole('dialog', { name: '删除这条记忆？' }).getByRole('button', { name: '删除' }).click()
  await settings.getByText('主角只怕水。').waitFor({ state: 'detached' })
  expect(app.pageErrors).toEqual([])
})
