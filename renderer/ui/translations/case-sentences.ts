/**
 * What the case side says by itself, in Chinese as it is thrown and kept, with the English that a lawyer is shown. What its
 * blanks hold is told in `../program-sentences.ts`.
 */
export const caseSentencesEnglish: Readonly<Record<string, string>> = {
  // Cases
  '应用正在退出，暂不能处理案件。': 'Corvelane is closing. Cases can be worked on after the next start.',
  项目不存在: 'This project is no longer open.',
  案件不存在: "This case doesn't exist.",
  '案件记录损坏，请保留文件并联系支持。': 'The record of this case is damaged. Keep its files and contact support.',
  不支持的案件格式: "This case was saved by another version of Corvelane and can't be opened here.",
  无效的案件或材料标识: "This case or document can't be found. Open the case again.",
  '{message}不能为空，且不能超过 {count} 字符': '{message} is required, with at most {count} characters.',
  案名: 'The name of the case',
  代理立场: 'The side you act for',
  办案目标: 'The objective',
  事实: 'The fact',
  事项: 'The item',
  成果: 'The result',
  成果正文: 'The text',
  文书标题: 'The title',
  选中文字: 'The selected text',
  整理说明: 'The description',
  '无法访问案件文件夹：{place}。它可能已被移动或删除，或者所在磁盘未连接。':
    "The case folder can't be reached: {place}. It was moved or deleted, or its drive is not connected.",
  '此案件的文件夹现在位于 {place}。请打开该项目，并把原有对话拖到其中继续。':
    'The folder of this case is now {place}. Open that project, and drag your earlier conversations onto it to go on with them.',
  '系统不允许本程序读取案件文件夹：{place}。请在“系统设置 › 隐私与安全性 › 文件与文件夹”中允许，然后重新打开本程序。':
    'This program is not allowed to read the case folder: {place}. Allow it in System Settings › Privacy & Security › Files and Folders, then open the program again.',
  '系统不允许本程序读取案件文件夹：{place}。请检查该文件夹的访问权限。':
    'This program is not allowed to read the case folder: {place}. Check the permissions of the folder.',
  案件尚未关联文件夹: 'This case has no folder yet.',
  案件尚未关联项目文件夹: 'This case has no folder yet.',
  '项目尚未关联文件夹。': 'This project has no folder yet.',
  '上次运行已中断，已完成的结果已保留，可重新运行。':
    'The last run was interrupted. What it had finished is kept, and it can be run again.',

  '已保存待核实事项。': 'Noted for you to check.',
  '已有相同事项，未重复保存。': 'Already noted, so it was not added again.',

  // Bringing a case up to date
  '已保存在案件中，但暂时无法写入案件文件夹，稍后会自动重试：{names}。原因：{message}':
    'Saved in the case, but not yet in its folder: {names}. It will be tried again. {message}',
  '以下文件超过单文件 50 MB 上限，未解析：{names}': 'These files are larger than 50 MB and were not read: {names}',
  '以下文件或文件夹的名称使用旧编码，未加入案件：{names}。请将其改名。':
    'These files or folders have names in an old encoding and are not in the case: {names}. Rename them.',
  '以下文件无法读取，未更新：{names}。请关闭占用它的程序或检查权限后重试。':
    "These files can't be opened and were not updated: {names}. Close the program that uses them, or check your access to them.",
  '本案材料的文字过多，此文件未解析。请将大型目录分为多个案件。':
    'The papers of this case hold too much text, so this one was not read. Split a large folder into several cases.',
  '磁盘剩余空间不足 2 GB，以下文件未加入案件：{names}。请腾出空间。':
    'Less than 2 GB of the disk are free, so these files are not in the case: {names}. Make room for them.',
  '磁盘剩余空间不足 2 GB': 'Less than 2 GB of the disk are free.',
  '此外还有 {count} 个，未在此列出。': '{count} more are not named here.',
  '当前显示并处理前 500 份材料，请将大型目录分为多个案件。':
    'Only the first 500 documents of this folder are used. Split a large folder into several cases.',
  '案件已有 {known} 份材料，文件夹中另有 {count} 份未加入，请将大型目录分为多个案件。':
    'The case has {known} documents. {count} more in its folder are not used: split a large folder into several cases.',
  '文件夹中的文件过多，未能全部查看，可能有材料未加入案件。请将大型目录分为多个案件。':
    'This folder holds too many files to look at them all, so documents may be missing here. Split it into several cases.',
  '文件夹不可写入，请检查权限，或确认磁盘不是只读的。':
    "The folder can't be written to. Check your access to it, and that the disk is not read-only.",
  '文件正被其他程序占用，请关闭后重试。': 'Another program is using the file. Close it there and try again.',
  '所需文件夹的名称已被一个文件占用，请将该文件改名或移走。':
    'A file has the name that the folder needs. Rename or move that file.',
  '磁盘空间不足，请释放空间。': 'The disk is full. Free some space.',
  '文件名冲突过多，请调整名称': 'Too many files have this name already. Choose another one.',

  // Documents and their text
  材料不存在: 'This document is not in the case.',
  '要修改的段落不属于这个版本，请重新读取':
    'The passage to be changed is not part of this version. Read the document again.',
  'since 不是本案文件的版本，请照抄 read_case_file 返回的 versionId':
    'The version to compare with is not in this case.',
  '没有要修改的内容：请给出 changes，或 quote 和 replacement':
    'There is nothing to change: give changes, or quote and replacement.',
  '（无此来源）': '(no such source)',
  材料用途无效: 'Choose evidence, reference or template.',
  '材料仍在处理中，请稍候': 'This document is still being read. Wait a moment.',
  '材料超过 50 MB，请拆分后导入': 'The document is larger than 50 MB. Split it and import the parts.',
  '每份材料须不超过 50 MB': 'A document can be at most 50 MB.',
  '每份材料须为不超过 50 MB 的文件': 'A document must be a file of at most 50 MB.',
  解析失败: "The document couldn't be read.",
  '上次材料处理已中断，记录已保留。请重试；如副本不可用，请重新导入。':
    'Reading this document was interrupted. Try again, or import it once more if its copy is gone.',
  '材料文字超过首版处理上限，请拆分后导入。': 'The document has too much text. Split it and import the parts.',
  '材料中未提取到文字，请检查文件。': 'No text was found in this document. Check the file.',
  '材料内容异常或已损坏，请另存后重新导入。': 'The document is damaged or unusual. Save it again, then import it.',
  '材料展开后过大：内容异常或已损坏，请另存或拆分后重试。':
    'The document expands to far more than its file size, so it is damaged or unsafe. Save it again or split it.',
  '材料处理服务已退出，请重试。': 'Reading was interrupted. Try again.',
  '材料处理超时：内容过于复杂或已损坏，请另存或拆分后重试。':
    'Reading took too long: the document is damaged or too complex. Save it again or split it.',
  '图片需要识别，登录服务后重试。':
    'Nobody has read the text of this picture yet. Connect a model that sees pictures, then press Retry.',
  '{count} 页需要识别，登录服务后重试。当前材料尚未完整解析。':
    'Scanned pages that nobody has read yet: {count}. Connect a model that sees pictures, then press Retry.',
  '第 {count} 页无法识别，请提供清晰材料': "Page {count} can't be recognized. Provide a clearer copy.",
  '第 {count} 处（{name}）：{message}': 'Change {count} (“{name}”): {message}',
  '第 {count} 页识别失败（{model}）：{message}': "Page {count} couldn't be recognized ({model}): {message}",
  '图片识别失败（{model}）：{message}': "The picture couldn't be recognized ({model}): {message}",
  '模型服务长时间没有应答，已停止等待。请重试，或换用其他模型。':
    "The model's service was silent for too long. Try again, or choose another model.",
  '图片无法识别，请提供清晰材料': "The picture can't be recognized. Provide a clearer copy.",
  '首版每份 PDF 支持至多 250 页，请拆分后导入': 'A PDF can have at most 250 pages. Split it and import the parts.',
  页码不存在: 'This document has no such page.',
  '此 PDF 是动态表单，内容只在 Adobe Reader 中显示。请在那里打印为 PDF 后导入。':
    'This PDF is a dynamic form that only Adobe Reader can show. Print it to a PDF there and import that.',
  'PDF 设有密码，请移除密码后重新导入。': 'The PDF has a password. Remove it and import the file again.',
  'PDF 已用证书加密，请向提供方索取未加密的副本。':
    'The PDF is locked by a certificate. Ask the sender for an unprotected copy.',
  'PDF 文件已损坏或不完整，请重新导出后导入。': 'The PDF is damaged or incomplete. Export it again, then import it.',
  'DOCX 正文不存在': 'This Word document has no text part.',
  'DOCX 正文过大，请拆分后导入。': 'The Word document is too large. Split it and import the parts.',
  'DOCX 正文结构异常，请用 Word/WPS 打开并另存后重试。':
    'The Word document has an unusual structure. Open it in Word or WPS, save it again and try once more.',
  'DOCX 文件已损坏或不完整，请用 Word/WPS 打开并另存后重试。':
    'The Word document is damaged or incomplete. Open it in Word or WPS, save it again and try once more.',
  'DOCX 中嵌入了无法直接读取的内容，请用 Word/WPS 打开并另存后重新导入。':
    "Another document is embedded in this one and can't be read. Open it in Word or WPS, save it again, then import it.",
  '文件设有密码或为旧版 DOC 格式，请在 Word/WPS 中另存为不加密的 DOCX。':
    'The file has a password or the old DOC format. Save it as DOCX without a password in Word or WPS.',
  '暂不支持此格式，请转换为 PDF、DOCX、PNG/JPEG 或 UTF-8 文本。':
    "This format can't be read. Convert the file to PDF, DOCX, PNG, JPEG or UTF-8 text.",
  '文本不是 UTF-8 编码，请另存为 UTF-8 后重新导入。':
    'The text is not encoded in UTF-8. Save it as UTF-8 and import it again.',

  // Files and their versions
  文件不存在: 'This file is not in the case.',
  文件用途无效: 'Choose material, workpaper or document.',
  来源或批次过长: 'The source or the batch is too long.',
  操作无效: "This can't be done with the file.",
  文件版本不属于当前案件: "This version of the file doesn't belong to the case.",
  来源不属于当前案件: "This source doesn't belong to the case.",
  '历史引用对应多个文件版本，无法确定原始目标。':
    "Several versions match this old reference, so it can't be told which was meant.",
  '历史引用对应多个案件，无法确定原始目标。':
    "Several cases match this old reference, so it can't be told which was meant.",
  '引用的原始版本在当前账号中不可用，未替换为其他文件或新版本。':
    "The version that was cited isn't available here. Nothing else was put in its place.",
  '历史引用必须提供明确的来源标识或文件与版本标识。': 'The reference must name a passage, or a file and its version.',
  '历史引用不能同时指定来源与文件版本。': 'The reference must name either a passage or a version, not both.',
  '当前文件暂不支持案件预览，请使用文件列表打开': 'This file has no preview. Open it from the list of files.',
  请选择需要交接的文件版本: 'Choose the versions to hand over.',
  '材料副本与登记版本不一致，未发布到工作文件夹。':
    'The kept copy of this document was altered, so it was not put into the folder.',
  '保存的副本已被改动，未生成交接包：{name}':
    'A kept version was altered on this computer, so no package was saved: {name}',
  '材料快照完整性检查失败，未写入错误版本': 'A kept version was altered on this computer and was not recorded.',

  // Editing
  修改必须指定材料版本: 'Say which version is to be changed.',
  替换内容过长: 'The new text is too long.',
  '选中文字不唯一或已经变化，请重新选择': 'The selected text has changed, or occurs more than once. Select it again.',
  '选区跨段落、重复或已变化，请选择唯一段落内的文字':
    'The selection has changed, occurs more than once, or crosses a paragraph. Select text within one paragraph.',
  '脚注、批注、页眉和页脚请使用 Word/WPS 修改；原文件已保留':
    'Change footnotes, remarks, headers and footers in Word or WPS; the file is as it was.',
  '[-…-] 标出文件中已划掉的文字，文件里没有这个记号：只引用它前面或后面的文字':
    'The marks [-…-] stand for words that are struck out, and are not in the file. Quote the words before or behind them.',
  '选区包含修订、批注、域或复杂结构，请使用 Word/WPS 修改；原文件已保留':
    'The passage holds tracked changes, comments, fields or the like. Change it in Word or WPS; the file is as it was.',
  '表格的空格或跨段落的一格不能这样修改，请使用 Word/WPS 修改；原文件已保留':
    "An empty cell of a table, or one of several paragraphs, can't be changed like this. Change it in Word or WPS; the file is as it was.",
  '此格式不能直接修改，请根据材料起草文书': "This format can't be edited. Draft a document from it instead.",
  任务已取消: 'The task was cancelled.',
  '任务已取消，未写入文件': 'The task was cancelled. Nothing was written.',
  '任务已取消，文件版本未登记。': 'The task was cancelled. No version was saved.',
  '任务已取消，工作文件未改变。': 'The task was cancelled. The file is as it was.',
  '任务已取消，已登记的版本仍保留，工作副本未继续发布。':
    'The task was cancelled. The saved version is kept; the file in the folder is as it was.',
  '已保存文件，供律师复核。': 'Saved, for the lawyer to review.',
  '文件已在外部更新；候选修改已保留，未覆盖工作文件。':
    'The file was changed elsewhere. Your change is kept beside it, and nothing was overwritten.',
  '文件正在其他程序中打开，未写入；修改已另存为候选版本。请在那里保存并关闭后再写入。':
    'The file is open in another program, so your change is kept beside it. Save and close the file there, then apply the change.',
  '当前版本中已有这处修改。': 'The current version has this change already.',
  '当前版本中的这段文字已有其他修改，未能写入。请比较两个版本，再在当前版本中修改。':
    'This passage reads differently in the current version, so nothing was written. Compare the two, then change it there.',
  '文件版本已保存，工作副本尚未同步；请预览登记的准确版本。':
    'The version is saved, but not yet in the folder. Open its preview.',
  '工作文件名已被其他内容占用，原文件未覆盖。': 'Another file has this name. Nothing was overwritten.',

  // Facts, results and workpapers
  无效的事实类型: 'Choose what kind of fact this is.',
  事实不存在: 'This fact is not in the case.',
  成果不存在: 'This result is not in the case.',
  成果不属于当前案件: "This result doesn't belong to the case.",
  '成果包含无效引用，请先修正来源': 'The text cites passages that are not in the case. Correct them first.',
  '成果引用失效，无法导出': "The text cites a passage that is gone, so it can't be exported.",
  工作底稿类型或状态无效: 'Choose the kind and the state of this item.',
  备注过长: 'The notes are too long.',
  事项不存在: 'This item is not in the case.',

  // Moving and organizing
  '不支持的文件操作。': "This can't be done with a file.",
  '不能把文件夹移入它自身或它的子文件夹。': "A folder can't be moved into itself.",
  '目标位置已存在同名文件或文件夹，未覆盖任何内容。':
    'There is a file or folder with this name already. Nothing was overwritten.',
  '目标位置已被占用，未覆盖内容；源文件或恢复副本仍保留。':
    'There is something at the new place already. Nothing was overwritten, and the file is still there.',
  '文件移动恢复记录损坏，原文件仍保留，请保留项目数据。':
    'The record of an interrupted move is damaged. The files are still there; keep the data of this project.',
  '文件移动恢复记录格式不受支持。': 'An interrupted move was begun by another version of Corvelane.',
  '项目目录已变化，未修改文件移动恢复记录。':
    'A move was interrupted in another folder than the present one. Connect that folder again to finish it.',
  '请选择项目内的文件或文件夹，不能修改项目根目录。':
    'Choose a file or folder inside the project, not the project folder itself.',
  '名称无效，或路径指向受保护的项目数据。': "This name isn't allowed, or belongs to protected data.",
  '文件或目标文件夹不存在，请刷新后重试。': 'The file or the folder is gone. Refresh and try again.',
  '不能通过符号链接修改文件，请选择项目中的原始文件夹。':
    'The path leads through a link. Choose the folder itself in the project.',
  '目标的上级路径不是文件夹。': 'The place to move to is not in a folder.',
  '只支持项目内的普通文件和文件夹。': 'Only ordinary files and folders of the project can be changed.',
  只支持项目内的普通文件: 'Only ordinary files of the project can be moved.',
  '目标文件在移动期间被替换，原文件副本仍保留。':
    'Somebody replaced the file while it was moved. A copy of the original is kept.',
  '目标位置在移动前已变化。': 'The new place changed before the folder was moved.',
  目标须为项目内的相对文件路径: 'The new place must lie inside the project.',
  目标包含不安全或跨平台不可用的名称: 'The new place has a name that not every computer allows.',
  '不能移动符号链接，请选择项目内的普通文件': "Links can't be moved. Choose the file itself.",
  '源文件不存在，请刷新文件列表': 'The file is gone. Refresh the list.',
  '目标位置已有文件，请选择其他名称': 'There is a file at the new place. Choose another name.',
  '文件无法移动，请关闭占用它的编辑器或检查目录权限；已有内容和恢复副本仍保留':
    "The file can't be moved. Close the program that uses it, or check your access to the folder. Nothing is lost.",
  '目标位置被其他文件或目录占用，请选择其他位置；已有内容未覆盖':
    'Something else is at the new place. Choose another one; nothing was overwritten.',
  '磁盘空间不足，请释放空间后重试；文件版本和已完成的整理记录仍保留':
    'The disk is full. Free some space and try again; what was done so far is kept.',
  '每批整理须包含 1 至 500 个文件': 'Between 1 and 500 files can be moved at once.',
  整理调用标识已用于不同内容: 'This call was used for other moves already.',
  '文件已经在目标位置，无需整理': 'The files are where they should be already.',
  整理任务已取消: 'Organizing was cancelled.',
  '文件未登记或已缺失，请先刷新并读取案件文件': 'The file is not in the case, or missing. Refresh the case first.',
  同一批次不能重复移动同一文件: 'A file can be moved only once at a time.',
  多个文件不能移到同一目标位置: "Several files can't go to the same place.",
  '{name} 已被外部修改，请刷新后重试': '{name} was changed elsewhere. Refresh and try again.',
  整理任务已结束或不属于当前对话轮次: 'These moves belong to a task that has ended.',
  整理任务不存在: 'This task is not in the history.',
  '文件在整理前已变化，请刷新后重试': 'The file was changed before it was moved. Refresh and try again.',
  '文件在移动时已变化，恢复副本保留于 {place}': 'The file was changed while it was moved. A copy is kept at {place}.',
  '文件身份已变化，整理记录已保留': 'This is a different file now. The record of the move is kept.',
  '原位置已被占用，副本保留于 {place}': 'Something else is at the old place. A copy is kept at {place}.',
  '上次整理已中断，未完成的文件保留在原位置':
    'Organizing was interrupted. Files that were not moved yet are where they were.',
  '文件未移动，请刷新后重试': 'The file was not moved. Refresh and try again.',

  // History and restoring
  '此版本保存的副本已丢失，请检查杀毒软件的隔离区，或从备份恢复案件数据。':
    'The stored copy of this version is gone. Look into the quarantine of your virus scanner, or bring the case data back from a backup.',
  '恢复预览已过期，请重新预览': 'This preview is too old. Open it again.',
  '无法恢复：文件版本不属于当前项目': "This can't be restored: the version doesn't belong to the project.",
  '当前工作文件不存在，请先恢复其位置': 'The file is not in the folder now. Put it back in its place first.',
  '整理任务仍在执行，请等待结束或取消后再撤销': 'The files are still being moved. Wait or cancel, then undo.',
  此任务没有已完成的文件移动可撤销: 'This task moved no file, so there is nothing to undo.',
  '此任务的两次移动之间存在其他位置变更，不能自动撤销':
    "Somebody moved the file in between, so this can't be undone automatically.",
  '文件在此任务之后又被移动，不能自动撤销': "The file was moved again since, so this can't be undone automatically.",
  请选择预览中的文件: 'Choose files of the preview.',
  '选择中包含冲突文件，请只选择可恢复的项目': "Some of the chosen files can't be restored. Choose only those that can.",
  '文件在预览后已变化，请重新预览；当前内容未覆盖':
    'The file was changed since the preview. Open it again; nothing was overwritten.',
  '文件在恢复前已变化，请重新预览': 'The file was changed before it was restored. Open the preview again.',
  '当前文件已变化，历史内容未覆盖': 'The file was changed meanwhile. The older version was not put in its place.',
  '历史版本已保留，但暂时无法写入工作文件，稍后会自动重试。':
    'The older version is kept, but not yet in the folder. It will be tried again.',
  '文件正在其他程序中打开，请在那里保存并关闭后再移动':
    'The file is open in another program. Save and close it there before you move it.',
  '文件正在其他程序中打开，请在那里保存并关闭后再恢复。':
    'The file is open in another program. Save and close it there before you restore a version.',
  '文件版本索引与 Git 历史不一致，已有历史未回退；请保留数据并恢复索引备份':
    "The history and its index don't match, and nothing was changed. Keep the data and restore the index from a backup.",
  不支持的文件历史格式: 'The history was written by another version of Corvelane.',
  文件路径相互冲突: 'A file and a folder of the case have the same name.',
  文件路径重复: 'Two files of the case have the same place.',
  无效的版本操作: "This can't be done with the history.",
  '版本服务已退出（{code}），请重试': 'Recording the history was interrupted ({code}). Try again.',
  '版本记录失败：{message}': "The history couldn't be recorded. {message}",

  '恢复 {name} 的历史内容': 'Restore an earlier version of {name}',
  '撤销整理：撤销整理：{title}': 'Undo: Undo: {title}',
  '撤销整理：{title}': 'Undo: {title}',

  // What the agent is told when it works on a case
  '当前对话引用历史案件图，仅供查看；请回到当前工作版后再修改':
    'This conversation shows an earlier state of the case. Return to the present to change it.',
  '文件已整理，历史中可撤销本次名称和位置变化。': 'The files were moved. The history can undo it.',
  '整理未全部完成，请查看逐项结果；保留的文件没有被覆盖。':
    'Not all files were moved; see each of them. Nothing was overwritten.',
  当前案件图未启用: 'The case graph is not switched on.',
  '修改已保存，新的工作版本不继承旧的人工确认。': 'The change is saved. It needs to be confirmed again.',
  '案件图未启用，成果已保存但未关联任务':
    'The result is saved, but not linked to the task: the case graph is not switched on.',
  成果只能关联办理任务: 'A result can only be linked to a task.',
  任务成果必须是已保存的工作底稿或文书: 'Only a saved workpaper or document can be the result of a task.',
  将已保存成果关联办理任务: 'Link the saved result to the task',
  任务关联失败: "The result couldn't be linked to the task.",
  成果类型无效: 'This is no kind of result.',
  '无效引用 {code}，请改用工具返回的来源标识': 'There is no passage {code} in this case.',
  '{names}：此文件已有文字，请用 read_case_file 找到所引的一段，写它的来源标识':
    'The text of {names} can be read: its passage is to be cited.',
  材料事实必须提供来源: 'A fact from a document needs its source.',
  事实引用不属于本案: 'The fact cites a passage that is not in the case.',
  法律资料与模板不能直接作为本案发生事实的证据: "Legal references and templates don't prove what happened in the case.",
  父版本不属于当前案件: "The earlier version doesn't belong to the case.",
  '成果已保存，任务关联失败。请用 case_link_result 重试，不要重复生成文件。':
    'The result is saved, but not linked to the task yet.',
  '已保存草稿，供律师复核。请在回复中展示 outputs 的文件链接。': 'The draft is saved, for the lawyer to review.',
  '成果记录已保存，但文件同步尚未完成；请检查后重试，不能报告执行完成。':
    'The result is saved, but its file is not in the folder yet.',
  '{message}原因：{reason}排除后文件会自动写出，不要再次调用 save_result；请把原因告诉律师。':
    '{message} The file will be written automatically once the cause is resolved: {reason}',
  '{names}已另有修改，或正在其他程序中打开：文件夹中的内容保留，新版本作为候选另存，未覆盖。请告诉律师，由律师选择。':
    '{names} was changed or is open elsewhere. What is in the folder stays, and the new version is kept beside it.',
  执行策略无效: 'Choose how the agent may work.',
  '工作副本的执行方式不能比主目录宽松，请先在主目录的对话中更改。':
    "A separate copy can't have looser rules than its project. Change those of the project first.",
  '当前案件只允许读取，命令及写入已由宿主阻止。':
    'The agent may only read in this case. Commands and changes are blocked.',
  '等待律师放行阶段：{name}。已保存成果保留，尚未完成后续任务。':
    'The stage "{name}" waits for the lawyer\'s release. What is saved is kept.',
  '协作模式下，一次只能修改一个阶段的节点。请按阶段分开提交，先提交当前阶段的，其他阶段由律师放行。两个阶段之间的关系，请律师在界面中修改。':
    'In collaborative mode the agent changes one stage at a time. What joins two stages is for you to change.',
  '协作模式下，一次只能涉及一个阶段，而这些文书与任务分属不同阶段。保存文书时 taskId 填 ""，各阶段的分开保存；与其他阶段的任务关联，请律师在界面中完成。本次没有保存任何内容。':
    'These papers and tasks lie in different stages, and nothing was saved. Linking them is for you to do.',
  '办理图中没有这个阶段，或有几个同名的阶段。请用其中一个的 stageId：{stages}':
    'The plan has no such stage, or several of that name. It has: {stages}',
  '{message}被拒绝的操作没有执行，内容也没有保存，放行后须重新调用。':
    '{message} What was refused has not been done or saved.',
  '协作模式须先调用 case_stage_enter 声明本轮办案阶段。': 'The agent must say first which stage it works on.',
  阶段标识或名称无效: 'This stage has no valid name.',
  '阶段“{name}”待律师放行；停止执行，在界面确认后由律师继续任务。放行不代表复核。':
    'The stage "{name}" waits for the lawyer\'s release. Releasing it doesn\'t mean that it was reviewed.',
  '待确认阶段已变化，请刷新后重试': 'Another stage waits for release now. Refresh and try again.',
  宿主执行策略阻止调用: "The rules of this case don't allow this.",
};

/** Sentences in which others stand. They are looked for last, since they fit nearly everything. */
export const surroundingSentencesEnglish: Readonly<Record<string, string>> = {
  '{name}：{message}，请重新预览': '{name}: {message} Open the preview again.',
  '{name}：{message}': '{name}: {message}',
};
