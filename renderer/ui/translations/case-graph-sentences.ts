/** What the case graph, its activation and the requests about cases say, as `case-sentences.ts` explains. */
export const caseGraphSentencesEnglish: Readonly<Record<string, string>> = {
  // The passages of a document
  '第 {count} 段': 'Passage {count}',
  '第 {count} 段 · {clause}': 'Passage {count} · {clause}',
  '第 {count} 行': 'Line {count}',
  '第 {count} 页': 'Page {count}',
  '第 {count} 页 · OCR 待核对': 'Page {count} · OCR needs review',
  '原图 · OCR 待核对': 'Picture · OCR needs review',
  '脚注 {count}': 'Footnote {count}',
  '尾注 {count}': 'Endnote {count}',
  '批注 {count}': 'Comment {count}',
  '批注 {count} · {clause}': 'Comment {count} · {clause}',
  '页眉 {count}': 'Header {count}',
  '附件 {count}': 'Attached file {count}',
  '页脚 {count}': 'Footer {count}',

  // The graph of a case
  案件图不存在: 'This case has no graph.',
  案件图暂未启用: 'The case graph is not switched on.',
  '案件图暂未启用，现有案件和历史保持可用':
    'The case graph is not switched on. Cases and their history work as before.',
  案件图上下文暂不可用: 'The case graph is not available at the moment.',
  案件图初始化失败: "The case graph couldn't be opened.",
  '案件图格式不受支持。': 'The graph was saved by another version of Corvelane.',
  '案件图进程已退出；提交结果需按命令标识确认':
    'The case graph was interrupted. Whether the last change was saved shows when you open the case again.',
  '案件图命令超时；提交结果需按命令标识确认':
    "The case graph didn't answer in time. Whether the last change was saved shows when you open the case again.",
  节点不存在于当前案件: 'This item is not in the case.',
  '节点不存在于当前案件。': 'This item is not in the case.',
  节点不属于当前案件版本: 'This item is not in this version of the case.',
  节点版本不属于当前案件: "This version doesn't belong to the case.",
  '节点版本不存在。': "This version doesn't exist.",
  选中节点不属于当前案件: "The selected item doesn't belong to the case.",
  选中节点版本不属于当前案件: "The selected version doesn't belong to the case.",
  '选择的关系不属于当前案件。': "The selected relation doesn't belong to the case.",
  关联节点不属于当前案件版本: 'The related item is not in this version of the case.',
  节点位置无效: "The item can't be placed there.",
  图布局无效: "The layout can't be saved.",
  历史布局版本无效: "The layout of this version can't be shown.",
  历史查看状态无效: "This earlier state of the case can't be shown.",
  办案图查询无效: "This search isn't possible.",
  办案图筛选无效: "This filter isn't possible.",
  办案图筛选值无效: "This filter isn't possible.",
  办案图分页无效: 'There is no such page.',
  办案图展开状态无效: "This part can't be unfolded.",
  搜索文本无效: 'The search text is too long or not allowed.',
  '案件当前提交不存在。': "The present state of the case can't be found.",
  '案件提交号无效。': "This state of the case doesn't exist.",
  '预期案件提交号无效。': "This state of the case doesn't exist.",
  '该历史提交不存在；迁移前全案状态不可重建。':
    "This earlier state doesn't exist. What was before the graph can't be rebuilt.",
  '该历史版本没有可恢复的节点内容。': 'This earlier version holds nothing that could be restored.',
  '迁移基线：仅保留已知历史，迁移前全案时间旅行不可用。':
    "The graph begins here. What is known of the time before is kept, but the whole case can't be shown as it was then.",

  // Changing the graph
  '一次修改须包含1到2000项。': 'A change may have between 1 and 2,000 items.',
  '图修改批次必须是对象。': "This change can't be read.",
  '每项图修改必须是操作对象。': "This change can't be read.",
  '图修改操作不受支持。': "This kind of change isn't possible.",
  '节点修改必须提供内容对象。': 'The change says nothing new.',
  '请先恢复归档节点再编辑。': 'This item is archived. Restore it before you edit it.',
  '已归档节点不能确认。': "An archived item can't be confirmed.",
  '不能归档案件根节点。': "The case itself can't be archived.",
  '核心节点类型无效，且不能另建案件根节点。': "This kind of item can't be added.",
  '原始文件、来源及旧记录不能通过普通节点编辑改写。': "Original files and passages can't be rewritten here.",
  '原始文件、来源及旧记录须通过可信导入创建。': 'Original files and passages come in by importing them.',
  '材料与原文锚点由可信文件导入创建。': 'Original files and passages come in by importing them.',
  '原件和原文只可调整显示名称、备注及工作分类。':
    'Of originals only the shown name, the notes and the category can be changed.',
  '原文锚点不能被恢复动作改写，请预览准确的历史原文。':
    "A passage can't be rewritten. Open the earlier version to see it.",
  '原文锚点不属于其声明的材料版本。': "The passage doesn't belong to this version of the document.",
  '只有案件或阶段可调整显示进度。': 'Only a case or a stage can have its progress set.',
  '显示进度须在0到100之间。': 'The progress must be between 0 and 100.',
  '进度调整须由用户单独注明理由。': 'Give a reason for setting the progress.',
  '进度调整须由用户注明理由。': 'Give a reason for setting the progress.',
  '办理状态仅适用于任务节点。': 'Only tasks have a status.',
  '完成条件仅适用于阶段和任务。': 'Only stages and tasks have conditions.',
  '完成条件指向不存在的节点。': "A condition names an item that doesn't exist.",
  '完成条件无效。': "This condition isn't possible.",
  '完成条件类型无效。': "This condition isn't possible.",
  '任务完成条件须指向其他任务。': 'A task can only wait for other tasks.',
  '里程碑类型无效。': 'This is no kind of milestone.',
  '工作分类无效。': "This category isn't possible.",
  '工作标签无效。': "These labels aren't possible.",
  '事实必须区分材料记载、当事人陈述、推断或旧数据未分类。':
    'Say whether the fact is on record, stated by a party, or inferred.',
  '事实来源类型无效。': 'Say whether the fact is on record, stated by a party, or inferred.',
  '节点{field}无效。': 'The item has no valid {field}.',
  '节点内容无效。': "The content of this item isn't valid.",
  '节点字段不受支持：{field}': "The item has fields that aren't known: {field}",
  '节点标识已经存在。': 'There is such an item already.',
  '节点历史版本无效。': "An earlier version of this item isn't valid.",
  '节点当前版本无效。': "The present version of this item isn't valid.",
  '节点复核状态无效。': "The review of this item isn't valid.",
  '节点越过案件边界或类型无效。': 'The item belongs to another case.',
  '节点不能依赖或包含自己。': "An item can't depend on itself or hold itself.",
  '对象标识不能包含路径或控制字符。': "This name isn't allowed.",
  '{message}不能为空且不得超过{count}字。': '{message} is required, with at most {count} characters.',
  '{message}形成循环：{items}': 'These depend on each other in a circle: {items}',
  办理前置依赖: 'What comes first',
  流程归属: 'What belongs to what',
  任务: 'Task',
  阶段: 'Stage',
  任务要求: 'The task',

  // Relations
  '关系不存在于当前案件。': 'This relation is not in the case.',
  '关系标识已经存在。': 'There is such a relation already.',
  '关系类型无效。': "These can't be related in this way.",
  '关系指向不存在的节点。': "The relation leads to an item that doesn't exist.",
  '关系越过案件边界或类型无效。': 'The relation leads to another case.',
  '关系说明必须是不超过2000字的文本。': 'The note on a relation can have at most 2,000 characters.',
  '关系依据版本与目标不匹配。': 'The relation rests on a version of something else.',
  '关系历史版本无效。': "An earlier version of this relation isn't valid.",
  '关系当前版本无效。': "The present version of this relation isn't valid.",
  '依据关系必须锁定准确版本。': 'A basis must name the exact version.',
  依据版本不属于当前案件: "The basis doesn't belong to the case.",
  '依据版本与关系目标或历史时点不匹配。': "The basis doesn't match this version.",
  '引用必须指向材料或原文锚点。': 'Only documents and their passages can be cited.',
  '流程关系不能指向已归档节点。': "An archived item can't be part of the plan.",
  '前置依赖必须连接两个任务或两个阶段，不能跨类型连接。': 'A task can only follow a task, and a stage a stage.',
  '此类型节点不能拥有子节点；成果仅可包含其自身文件的原文锚点。': 'Nothing can be put under this item.',
  '恢复流程关系需要先明确选择不可用的目标节点。': 'Choose the items as well that these relations lead to.',
  阶段依赖无效: "The order of the stages isn't possible.",

  // Who may change what
  'Agent不能改变案件图授权。': "The agent can't change what it is allowed to do.",
  'Agent不能记录用户确认、交付或提交事件。': 'Only people can record a confirmation, a delivery or a filing.',
  '系统或Agent不能伪造人工复核。': 'Only people can review.',
  '该动作只能由用户确认。': 'Only people can confirm this.',
  '操作者类型无效。': "It isn't known who does this.",
  '操作时间无效。': "The time of this change isn't valid.",
  '授权不存在于当前案件。': 'This permission is not in the case.',
  '授权范围无效。': "This permission isn't possible.",
  '请选择授权节点。': 'Choose what the agent may change.',
  '授权内新增节点须指定已授权父节点。': 'The agent may add items only under those it may change.',
  '修改对象超出用户授权节点范围。': 'The agent may not change this item.',
  '案件图修改授权不存在、已撤销或属于其他账号。':
    "The agent's permission was taken back, or belongs to another account.",
  '宿主执行策略已阻止图写入，请查看案件执行方式及待确认阶段。':
    "The rules of this case don't allow this now. See how the agent may work, and whether a stage waits for release.",
  '请调用 case_stage_enter 进入目标阶段“{name}”并等待律师放行。':
    'The stage "{name}" must be entered and released by the lawyer first.',
  '请选择要恢复的节点。': 'Choose what to restore.',
  请选择要恢复的节点: 'Choose what to restore.',

  '准确版本提交仅用于人工操作同一个节点。': 'Only a person can change an item this way, and only one at a time.',
  '修改已有节点需要本案有效的节点或分支授权；请先在案件图中授权。':
    'The agent may not change this yet. Give it permission in the case graph first.',
  已有成果不属于当前案件图: "This result doesn't belong to the case.",
  变更命令标识已用于其他内容: 'This change was made already, with other content.',
  '任务已取消，图变更未提交': 'The task was cancelled. Nothing was changed.',

  // Files of the graph's versions
  成果正文不能为空: "A result can't be empty.",
  成果含无效来源标识: "The text cites a passage that isn't in the case.",
  '导入文件的正文不能从图中整体重建；请在原文预览中选区提问或要求修改':
    "The text of an imported file can't be rewritten here. Select a passage in its preview and ask for a change.",
  '新文书副本解析失败，未提交图修改': "The new document couldn't be read back. Nothing was changed.",
  '历史材料副本不存在，未恢复节点': 'The earlier version of this file is missing. Nothing was restored.',
  '历史材料副本校验失败，未恢复节点': 'The earlier version of this file is damaged. Nothing was restored.',
  '任务取消后，工作副本未发布；已提交版本保留':
    'The task was cancelled. The saved version is kept; the file is as it was.',
  '任务已取消，成果版本保留，工作副本未发布':
    'The task was cancelled. The saved version is kept; the file is as it was.',
  '工作文件尚未同步，成果版本已保留': 'The version is saved, but not yet in the folder.',
  '工作文件尚未同步，新版本已保留，可在预览中查看':
    'The new version is saved, but not yet in the folder. Open its preview.',
  '新版本作为候选保留，未写入文件：文件已有其他修改，或正在其他程序中打开。':
    'The new version is kept beside the file, which was changed elsewhere or is open in another program.',
  '工作文件无法写入，请关闭编辑器或检查权限；新版本已保留':
    "The file can't be written. Close the program that uses it, or check your access. The new version is kept.",
  '目标位置被同名文件或目录占用，新版本已保留': 'Something else has this name. The new version is kept.',

  '成果的准确文件版本不属于当前案件图，未关联任务。':
    'This version of the result is not in the case, so it was not linked.',

  // Where cases are stored
  '案件记录已损坏，无法打开。请保留全部案件数据并联系支持；其他案件不受影响。':
    'The record of this case is damaged. Keep all data of your cases and ask for help. The other cases are not affected.',
  '办理图数据库由较新版本的 Corvelane 保存，此版本无法打开，未作任何改动。请更新 Corvelane。':
    "The database of your cases was saved by a newer version of Corvelane and can't be opened here. Nothing was changed. Update Corvelane.",
  '办理图数据库由较早版本的 Corvelane 保存，缺少此版本需要的内容，未作任何改动。请联系支持。':
    'The database of your cases is from an older version of Corvelane and lacks what this one needs. Nothing was changed. Contact support.',
  '办理图数据库已损坏，未作任何改动。请保留数据库文件，从完整备份恢复或联系支持。':
    'The database of your cases is damaged. Nothing was changed in it. Keep the file, and restore a complete backup or ask for help.',
  '办理图数据库正被另一个程序使用。请关闭该程序，然后重新打开案件。':
    'Another program uses the database of your cases. Close it, then open the case again.',
  '办理图数据库所在位置不可写，案件未打开。请检查文件和文件夹的权限。':
    "The place where your cases are stored can't be written to, so they were not opened. Check your access to it.",
  '办理图数据库无法写入，本次修改未保存。请检查文件权限。':
    "The database of your cases can't be written to, so this change was not saved. Check your access to it.",
  '办理图数据库无法打开，请检查文件和权限。':
    "The database of your cases can't be opened. Check the file and your access to it.",
  '磁盘空间不足，本次修改未保存；此前保存的内容不受影响。':
    'The disk is full, so this change was not saved. Everything saved before is still there.',
  '读写办理图数据库时磁盘出错，本次操作未完成。请检查磁盘。':
    'The disk failed while your cases were read or saved. Have it checked.',
  '案件图的兼容记录缺失，请保留数据库并联系支持':
    'The record of this case is missing. Keep the database of your cases and ask for help.',
  不支持的案件图格式: 'This case was saved by another version of Corvelane.',
  '案件图已更新，请刷新后重试': 'The case has changed meanwhile. Look at it again, then repeat your change.',
  提交标识已用于不同内容: 'This change was saved before with other contents.',
  '案件记录不完整，未保存。': 'The record of the case was incomplete and was not saved.',
  案件图提交标识无效: "This change can't be told from others, so it was not saved.",
  案件图基线或提交序号无效: "This change doesn't follow the last one, so it was not saved.",
  案件图关系不能跨案件或指向缺失节点: "The change relates items that aren't in the case, so it was not saved.",
  案件图版本关联无效: 'The change names versions that are missing, so it was not saved.',
  '案件图节点或关系只能归档，不能删除': 'Nothing in the graph of a case can be deleted, only archived.',
  节点身份不可修改: 'What an item is can never change.',
  关系身份不可修改: 'What a relation joins can never change.',
  '案件图历史不得删除、重排或重复': 'The history of a case can only grow.',
  案件图历史版本不可覆盖: 'The history of a case can never be rewritten.',
  授权记录不得删除: 'Permissions can be taken back, but not deleted.',
  授权身份或已撤销记录不可修改: 'A permission that was taken back can never change.',
  无效的案件图命令: "The case graph doesn't know this request.",
  案件图进程缺少启动参数: "The case graph couldn't be started.",

  // Switching the graph on
  '当前版本尚不支持办理图。': 'This version has no case graph yet.',
  '办理图暂时无法启用。': "The case graph can't be switched on at the moment.",
  '办理图迁移已结束。': 'The cases were moved over.',
  '当前没有待生效的办理图启用请求。': 'Nobody asked to switch the case graph on.',
  '办理图启用记录损坏；已有案件数据未改变，请保留备份后重试。':
    'The note on switching the graph on is damaged. Your cases are unchanged; keep a backup and try again.',
  '不支持的办理图启用记录格式。': 'The note on switching the graph on was written by another version of Corvelane.',
  '启用记录需要修复，现有案件未改变。':
    'The note on switching the graph on must be repaired. Your cases are unchanged.',
  '已启用的办理图数据库缺失，未退回旧 JSON 记录。':
    'The database of the case graph is missing. Older records were not used in its place.',
  '已启用的办理图数据库缺失，未退回旧记录。请保留案件数据并从完整备份恢复。':
    'The database of the case graph is missing. Older records were not used in its place. Keep the data and restore a complete backup.',
  '发现已有办理图目录，未覆盖任何数据库；请保留现有数据后检查。':
    'There is a folder of a case graph already, and nothing was overwritten. Keep it and have it looked at.',
  '请先登录，再启用办理图。': 'Sign in first, then switch the case graph on.',
  '请先关闭文件选择、保存或确认对话框，再启用办理图。': 'Close the open dialog first, then switch the case graph on.',
  '请先等待或停止正在运行的 Agent 任务，再启用办理图。':
    'Wait for the agent or stop it, then switch the case graph on.',
  '案件正在保存、导入或更新，请完成后重试。':
    'A case is being saved, imported or updated. Try again when that is done.',
  '正在保存启用状态或准备重启。': 'Getting ready to restart.',
  '正在保存草稿并重启，暂不能修改案件。': "Drafts are being saved before a restart. Cases can't be changed now.",
  '正在保存草稿并重启，请稍后操作案件。': 'Drafts are being saved before a restart. Wait a moment.',
  '正在备份并校验迁移，完成前保留原案件存储。':
    'The cases are being copied and checked. Until that is done, the old ones stay in use.',
  '案件写入尚未完成，已保留窗口；请稍后重试重启。':
    'Cases are still being saved, so the window stays open. Restart a little later.',
  '备份期间案件数据发生变化，未切换存储；请关闭其他写入后重试。':
    'A case was changed while the backup was made, so nothing was moved over. Close whatever writes to it and try again.',
  '校验期间原案件发生变化，未切换存储；原案件和备份均保留。':
    'A case was changed while the copy was checked, so nothing was moved over. The cases and the backup are kept.',
  '旧案件迁移尚未通过目标平台验证，原案件和历史已保留':
    "The cases can't be moved over on this system yet. They are unchanged.",
  '旧案件数据不能同步到其他案件图。': 'The record belongs to another case.',
  '旧案件文件版本与材料索引不一致，未转换；原案件已保留':
    "The versions and documents of a case don't match, so it was not moved over. It is unchanged.",
  '旧案件材料副本不完整，未转换；原案件已保留':
    'Kept copies of a case are missing, so it was not moved over. It is unchanged.',
  '旧案件材料副本校验不一致，未转换；原案件已保留':
    'A kept copy of a case was altered, so it was not moved over. It is unchanged.',
  '案件目录含不支持的特殊文件：{place}': "The folder of the cases holds files that can't be copied: {place}",
  '案件 {name} 的办理图写入后验证失败，迁移未发布。':
    'The copy of the case {name} did not match. Nothing was moved over.',
  '案件 {name} 的原始记录不可完整读取，迁移未发布。':
    "The record of the case {name} can't be read. Nothing was moved over.",
  '案件 {name} 的记录结构不完整，迁移未发布。': 'The record of the case {name} is incomplete. Nothing was moved over.',
  '案件 {name} {message}': 'The case {name}: {message}',
  '的事实来源引用缺失。': 'a fact cites a passage that is missing.',
  '的原件目录包含外部链接，迁移未发布。': 'its originals hold links to other places. Nothing was moved over.',
  '的原件缺失或哈希不一致，迁移未发布。': 'an original is missing or was altered. Nothing was moved over.',
  '的文书来源引用缺失。': 'a document cites a passage that is missing.',
  '的文书父版本缺失。': 'the earlier version of a document is missing.',
  '的文件来源引用缺失。': 'a file cites a passage that is missing.',
  '的文件版本或文书引用不一致。': "the versions of a file don't match.",
  '的文件版本索引不一致。': "the versions of a file don't match.",
  '的来源引用标识不一致。': "the passages of a document don't match.",
  '含无效或重复的材料标识。': 'two documents have the same identity.',

  // Accounts
  尚未配置账号服务: 'No account service is set up.',
  '账号正在切换，请稍后操作案件。': 'The account is being changed. Wait a moment.',
  '账号正在切换，请稍后重试。': 'The account is being changed. Try again in a moment.',
  '账号已切换，已取消自动重启。': 'The account was changed, so there will be no restart.',
  '账号已切换，未启用新账号的办理图。': 'The account was changed. The case graph of the new one was not switched on.',
  '案件或账号已切换，请重试。': 'The case or the account was changed. Try again.',
  '案件账号已切换，请重新打开当前案件': 'The account was changed. Open the case again.',
  '案件账号已切换，请重新操作': 'The account was changed. Do this once more.',
  '等待案件写入完成超时，账号未切换；请稍后重试。':
    'Cases are still being saved, so the account was not changed. Try again later.',
  请等待材料处理或取消正在运行的任务后再切换账号:
    'Wait for documents and tasks, or cancel them, before you change the account.',
  '办理图启用或重启正在进行，请稍后切换账号。': 'The program is about to restart. Change the account afterwards.',

  // Requests and runs
  案件服务尚未就绪: 'Cases are still being opened. Wait a moment.',
  案件上下文尚未就绪: 'The case is still being opened. Wait a moment.',
  当前对话未关联项目: 'This conversation belongs to no project.',
  此案件已关联其他项目: 'This case belongs to another project already.',
  '当前项目已有案件材料，请建立新项目后关联':
    'This project has documents of a case already. Start a new project for this one.',
  当前案件已有任务正在运行: 'Something is running in this case already.',
  当事人信息过长或无效: 'The names of the parties are too long.',
  导入失败: 'The import failed.',
  '材料列表无效，单次最多导入 500 份材料': 'Up to 500 documents can be imported at once.',
  '文件夹层级或文件数量超过限制，请分批导入': 'The folder has too many files or levels. Import it in parts.',
  '请导入实际文件，暂不接受符号链接：{name}': "Links can't be imported: {name}. Choose the file itself.",
  文件路径无效: "This place isn't valid.",
  导出格式无效: "This can't be exported in that format.",
  请先导入可读取的材料: 'Import documents that can be read first.',
  未知工作流: 'There is no such task.',
  未知演示样例: 'There is no such sample.',
  任务运行失败: 'The task failed.',
  模型运行未完成: "The model didn't finish.",
  '模型的回答达到长度上限，没有写完，因此未采用。请重试，或换用其他模型。':
    "The model's answer reached its length limit before it was finished, so it wasn't used. Try again, or choose another model.",
  '模型未保存成果；请补充要求后重试。': 'The model saved no result. Say more exactly what you need, and try again.',
  模型未返回识别结果: 'The model recognized nothing.',
  '当前模型不支持图像，请在 Corvelane 模型设置中选择支持图像的模型。':
    "This model can't see pictures. Choose one that can in the settings.",
  '成果操作尚未完成：{tools}；已保存内容保留，可重试关联或保存。':
    'Not everything was finished. What is saved is kept.',
  根据案件目标生成办理流程: 'Plan the work from the objective of the case',
  'Agent 未保存办理流程，请调整要求后重试': 'The agent saved no plan. Change what you asked for and try again.',
  '本轮流程事项过多，请分阶段规划': 'The plan has too many items. Plan one stage after the other.',
  '本轮流程已保存，请在案件图中继续编辑': 'The plan is saved. Go on with it in the case graph.',
  '阶段与任务草稿已保存，均待办理；未追认历史进度。': 'The draft of stages and tasks is saved. All of them are open.',
  改写要求: 'What to change',
  改写结果: 'The new text',
  '改写结果遗漏了原引用，原文未被替换，请调整要求后重试。':
    'The new text left out a citation, so nothing was replaced. Change what you asked for and try again.',
  '引用需要完整选中，请重新选择片段': 'The selection cuts a citation. Select all of it.',
  请选择已保存成果中的有效片段: 'Select a part of the saved result.',
  '单次请选取不超过 20000 字符的片段': 'Select at most 20,000 characters.',
  '同步案件材料、事实与成果的可信变更': 'Documents, facts and results were brought up to date',
};
