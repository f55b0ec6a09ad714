import { codedError } from '#shared/kit/errors.ts'
import { HOST_UNAVAILABLE } from '../host.ts'
import { runPowerShell } from '../system/programs.ts'
import type { DialogMeans, MessageRequest, PathRequest } from './dialogs.ts'

// Without a topmost owner a dialog of another process opens behind the application's window.
const PRELUDE = `Add-Type -AssemblyName System.Windows.Forms, System.Drawing
[Windows.Forms.Application]::EnableVisualStyles()
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true }`

const FOLDER_SCRIPT = `$dialog = New-Object Windows.Forms.FolderBrowserDialog -Property @{
  Description = $request.title; SelectedPath = $request.folder }
if ($dialog.ShowDialog($owner) -eq 'OK') { [Console]::WriteLine($dialog.SelectedPath) }`

const FILE_SCRIPT = `$dialog = if ($request.mode -eq 'save') { New-Object Windows.Forms.SaveFileDialog }
  else { New-Object Windows.Forms.OpenFileDialog -Property @{ Multiselect = $request.multiple } }
$dialog.Title = $request.title; $dialog.Filter = $request.filter
$dialog.InitialDirectory = $request.folder; $dialog.FileName = $request.fileName
if ($dialog.ShowDialog($owner) -eq 'OK') { $dialog.FileNames | ForEach-Object { [Console]::WriteLine($_) } }`

// The system's own message box cannot have buttons with our labels.
const MESSAGE_SCRIPT = `$form = New-Object Windows.Forms.Form -Property @{
  Text = $request.title; Tag = $request.cancelButton; Font = [Drawing.SystemFonts]::MessageBoxFont
  AutoSize = $true; AutoSizeMode = 'GrowAndShrink'; FormBorderStyle = 'FixedDialog'; StartPosition = 'CenterScreen'
  MinimizeBox = $false; MaximizeBox = $false; TopMost = $true }
$column = New-Object Windows.Forms.FlowLayoutPanel -Property @{ FlowDirection = 'TopDown'; AutoSize = $true; Padding = 16 }
$row = New-Object Windows.Forms.FlowLayoutPanel -Property @{ AutoSize = $true; WrapContents = $false; Anchor = 'Right' }
$label = New-Object Windows.Forms.Label -Property @{
  Text = $request.text; UseMnemonic = $false; AutoSize = $true; Margin = 8; MaximumSize = New-Object Drawing.Size 440, 0 }
$column.Controls.AddRange(@($label, $row)); $form.Controls.Add($column)
foreach ($text in $request.buttons) {
  $button = New-Object Windows.Forms.Button -Property @{ Text = $text; Tag = $row.Controls.Count; AutoSize = $true; DialogResult = 'OK' }
  $button.Add_Click({ $form.Tag = $this.Tag })
  $row.Controls.Add($button)
}
$form.AcceptButton = $form.ActiveControl = $row.Controls[$request.defaultButton]
$form.CancelButton = $row.Controls[$request.cancelButton]
[void]$form.ShowDialog($owner); [Console]::WriteLine($form.Tag)`

async function runForms(script: string, input: object, signal: AbortSignal): Promise<string[]> {
  const { status, output } = await runPowerShell(`${PRELUDE}\n${script}`, { ...input, parent: undefined }, signal)
  if (status !== 0) throw codedError(HOST_UNAVAILABLE, 'PowerShell forms')
  return output.split(/\r?\n/).filter((line) => line !== '')
}

function choosePaths(request: PathRequest, signal: AbortSignal): Promise<string[]> {
  const filter = request.filters
    .flatMap(({ name, extensions }) => [
      name.replaceAll('|', ' '),
      extensions.map((extension) => `*.${extension}`).join(';'),
    ])
    .join('|')
  return runForms(request.mode === 'folder' ? FOLDER_SCRIPT : FILE_SCRIPT, { ...request, filter }, signal)
}

async function showMessage(request: MessageRequest, signal: AbortSignal): Promise<number> {
  const text = [request.message, request.detail].join('\n\n').trim()
  const [chosen] = await runForms(MESSAGE_SCRIPT, { ...request, text }, signal)
  return Number(chosen ?? request.cancelButton)
}

export const windowsFormsDialogs: DialogMeans = Object.freeze({ choosePaths, showMessage })
